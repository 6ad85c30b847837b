import { usePassportSnapshot } from '@/passport/binding/usePassportBinding'

const SHOWN_STATS = 4

/** The beginning of what each of the space's bots knows. */
export function BotServices() {
  const services = usePassportSnapshot()?.services
  if (!services?.size) return null
  return (
    <section className="passport-bots" aria-label="Из ботов Telegram">
      <small>ИЗ БОТОВ TELEGRAM</small>
      {[...services].map(([key, { title, stats }]) => (
        <dl key={key}>
          <dt>{title}</dt>
          {stats.slice(0, SHOWN_STATS).map(({ label, value }, index) => (
            <dd key={index}>
              <span>{label}</span> <b>{value}</b>
            </dd>
          ))}
        </dl>
      ))}
    </section>
  )
}
