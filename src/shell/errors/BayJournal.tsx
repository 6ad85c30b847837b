import { useEffect, useState } from 'react'
import type { FileToolFailure } from '@/core/platform/bridgeTypes'
import { Button } from '@/look/controls/Button'
import { bayErrorTexts, bayOperationTitles } from '@/shell/errors/errorTexts'
import { JournalRow } from '@/shell/errors/JournalRow'

function statusText(failures: FileToolFailure[] | undefined, failed: boolean): string | undefined {
  if (failed) return 'Не удалось прочитать журнал.'
  if (!failures) return 'Открываем журнал…'
  return failures.length ? undefined : 'В журнале пока нет записей.'
}

/** The latest failures of the desktop shell's file tool. */
export function BayJournal({ read }: { read: () => Promise<FileToolFailure[]> }) {
  const [failures, setFailures] = useState<FileToolFailure[]>()
  const [failed, setFailed] = useState(false)
  const [reading, setReading] = useState(0)

  useEffect(() => {
    let current = true
    read().then(
      (answer) => {
        if (!current) return
        setFailures(answer)
        setFailed(false)
      },
      () => current && setFailed(true),
    )
    return () => {
      current = false
    }
  }, [read, reading])

  const status = statusText(failures, failed)
  return (
    <div className="journal-bay">
      <p>Последние ошибки на этом компьютере.</p>
      <Button icon="refresh" onClick={() => setReading(reading + 1)}>
        Обновить
      </Button>
      {status && <p role="status">{status}</p>}
      <ul>
        {failures?.map(({ at, operation, code }, index) => (
          <JournalRow
            key={index}
            at={at}
            title={bayOperationTitles[operation] ?? operation}
            text={bayErrorTexts[code] ?? code}
          />
        ))}
      </ul>
    </div>
  )
}
