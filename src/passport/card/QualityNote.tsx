import { Disclosure } from '@/look/controls/Disclosure'

/** Why things here take the time that they take. */
export const QualityNote = () => (
  <Disclosure icon="star" title="Принцип качества">
    <blockquote className="passport-quote">
      Сделанное быстро и плохо запомнят потому, что плохо. Сделанное медленно и хорошо – потому, что хорошо.
      <footer>Зарня · принцип, выбранный для Tremzor</footer>
    </blockquote>
  </Disclosure>
)
