import { currentHostTime } from '@/domvara/player/hostClock'
import { closeQuiz, pressQuiz, startQuiz } from '@/domvara/player/quiz'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle, useTicks } from '@/domvara/screen/useShuttle'
import type { QuizState } from '@/domvara/state/records'
import { Button } from '@/look/controls/Button'

function RunningRound({ quiz }: { quiz: QuizState }) {
  const { report } = useView()
  useTicks()
  const words = quiz.pressed ? 'Вы нажали. Ждём, кто был первым…' : 'Слушайте и жмите, если узнали!'
  return (
    <>
      <p role="status">{currentHostTime() < quiz.round.startsAt ? 'Приготовьтесь…' : words}</p>
      <Button kind="filled" wide className="household-know" disabled={quiz.pressed} onClick={() => report(pressQuiz())}>
        Знаю!
      </Button>
      <Button small kind="plain" onClick={closeQuiz}>
        Выйти из игры
      </Button>
    </>
  )
}

/** Who names the track first. */
export function QuizPanel({ isDj }: { isDj: boolean }) {
  const { report } = useView()
  const { quiz, canStart } = useShuttle((state) => ({
    quiz: state.quiz,
    canStart: state.queue.some(({ id, durationMs }) => durationMs > 0 && state.available.includes(id)),
  }))
  const start = (words: string) => (
    <Button small disabled={!canStart} onClick={() => report(startQuiz())}>
      {words}
    </Button>
  )
  if (!quiz)
    return (
      isDj && (
        <div className="household-panel">
          {start('Угадай мелодию')}
          <p className="ui-hint">
            Всем одновременно – пять секунд случайного трека из очереди, название скрыто. Кто первым нажмёт «Знаю!», тот
            и называет.
          </p>
        </div>
      )
    )
  const { result } = quiz
  return (
    <section className="household-panel household-quiz" aria-label="Угадай мелодию">
      <h4>Угадай мелодию</h4>
      {result ? (
        <>
          <p role="status">
            {result.winner === null ? 'Никто не нажал.' : `Первым нажал: ${result.winner}.`} Это был «{result.title}».
          </p>
          <div className="ui-buttons">
            {isDj && start('Ещё раунд')}
            <Button small kind="plain" onClick={closeQuiz}>
              Закрыть
            </Button>
          </div>
        </>
      ) : (
        <RunningRound quiz={quiz} />
      )}
    </section>
  )
}
