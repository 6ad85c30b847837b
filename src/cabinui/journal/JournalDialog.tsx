import { useState, useSyncExternalStore } from 'react'
import { cabinDiagnostics } from '@/cabins/journal/cabinDiagnostics'
import {
  type CabinDiagnosticsEventEntry,
  type CabinDiagnosticsSnapshot,
  MOST_PREVIOUS_PEERS,
} from '@/cabins/journal/journalFormat'
import { ConnectionPanel } from '@/cabinui/journal/ConnectionPanel'
import { cabinEventTexts } from '@/cabinui/journal/eventTexts'
import { elapsedClock, timeOfDay } from '@/cabinui/journal/journalWords'
import { saveCabinReport } from '@/cabinui/journal/saveReport'
import { showToast } from '@/core/notify/toast'
import { copyText } from '@/core/window/copyText'
import { Button } from '@/look/controls/Button'
import { Disclosure } from '@/look/controls/Disclosure'
import { Facts } from '@/look/controls/Facts'
import { Notice } from '@/look/controls/Notice'
import { Dialog } from '@/look/dialogs/Dialog'
import './journal.css'

const SCREEN_SOUND = { on: 'Дорожка захвачена', off: 'Не передаётся', unavailable: 'Дорожка недоступна' }
const VOICE = { on: 'Подключён', joining: 'Подключается', off: 'Отключён' }

function captionOf({ active, startedAt, version, updatedAt }: CabinDiagnosticsSnapshot): string {
  const which = active ? 'Текущий разговор' : startedAt ? 'Последний разговор' : 'Ещё нет сеансов'
  return [which, version, updatedAt && timeOfDay(updatedAt)].filter(Boolean).join(' · ')
}

function overviewOf(journal: CabinDiagnosticsSnapshot): (readonly [string, string])[] {
  const { voice, micOn, deafened, ptt, screenAudio, lastVoiceExit: exit } = journal
  return [
    ['Голос', VOICE[voice]],
    ['Микрофон', micOn ? 'Включён' : 'Выключен'],
    ['Звук у вас', deafened ? 'Выключен' : 'Включён'],
    ['Рация', ptt ? 'Включена' : 'Выключена'],
    ['Звук демонстрации', SCREEN_SOUND[screenAudio]],
    ...(exit ? [['Последний сбой голоса', `${cabinEventTexts[exit.code]} · ${timeOfDay(exit.at)}`] as const] : []),
  ]
}

function EventLine({ event, start }: { event: CabinDiagnosticsEventEntry; start: number | null }) {
  const { at, level, code, peer } = event
  return (
    <li className={`journal-event journal-event-${level}`}>
      <time dateTime={new Date(at).toISOString()}>{elapsedClock(at, start)}</time>
      <span>
        {peer && `№ ${peer.replace(/^.*-/, '')}: `}
        {cabinEventTexts[code] ?? 'Изменилось состояние сеанса'}
      </span>
    </li>
  )
}

function Actions({ active, startedAt }: CabinDiagnosticsSnapshot) {
  const [isLooking, setLooking] = useState(false)
  async function look() {
    setLooking(true)
    try {
      await cabinDiagnostics.refresh()
    } catch {
      showToast('Статистика пока недоступна')
    } finally {
      setLooking(false)
    }
  }
  const isEmpty = startedAt === null
  return (
    <div className="ui-buttons">
      <Button small icon="refresh" busy={isLooking} disabled={!active} onClick={() => void look()}>
        {isLooking ? 'Снимаем данные…' : 'Обновить'}
      </Button>
      <Button
        small
        icon="copy"
        disabled={isEmpty}
        onClick={() => void copyText(cabinDiagnostics.report(), 'Отчёт о каюте скопирован')}
      >
        Копировать отчёт
      </Button>
      <Button
        small
        icon="download"
        disabled={isEmpty}
        onClick={() => void saveCabinReport().catch(() => showToast('Не удалось сохранить отчёт'))}
      >
        Сохранить
      </Button>
    </div>
  )
}

/** What happened in the cabin, for whoever isn't heard: to read, to copy and to send on. */
export function JournalDialog({ onClose }: { onClose: () => void }) {
  const journal = useSyncExternalStore(cabinDiagnostics.subscribe, cabinDiagnostics.snapshot)
  const { startedAt, unavailable, peers, previousPeers, events } = journal
  const panels = (entries: typeof peers) =>
    entries.map((entry) => <ConnectionPanel key={`${startedAt} ${entry.id}`} entry={entry} />)
  return (
    <Dialog title="Журнал каюты" closeLabel="Закрыть журнал каюты" wide focusClose onClose={onClose}>
      <div className="journal">
        <p className="journal-hint">{captionOf(journal)}</p>
        <Facts rows={overviewOf(journal)} />
        <Actions {...journal} />
        {unavailable && <Notice tone="warn">Часть статистики недоступна. Это не подтверждение исправной связи.</Notice>}
        <div>
          {peers.length > 0 && <Disclosure title={`Соединения ${peers.length}`}>{panels(peers)}</Disclosure>}
          {previousPeers.length > 0 && (
            <Disclosure title={`Предыдущие соединения ${previousPeers.length} / ${MOST_PREVIOUS_PEERS}`}>
              <p className="journal-hint">
                Последние замеры до удаления соединения. Это не текущие участники и не доказательство доступности
                маршрутов.
              </p>
              {panels(previousPeers)}
            </Disclosure>
          )}
          <Disclosure title={`Журнал событий ${events.length}`}>
            {events.length > 0 ? (
              <ol className="journal-events">
                {events.map((event, place) => (
                  <EventLine key={`${event.at} ${place}`} event={event} start={startedAt} />
                ))}
              </ol>
            ) : (
              <p className="journal-hint">События появятся при подключении к разговору.</p>
            )}
          </Disclosure>
          <Disclosure title="Как читать отчёт">
            <p className="journal-hint">
              В отчёте остаются только состояния и счётчики. Скорость появится после двух замеров. Счётчики показывают
              передачу данных. Слышимость проверяется в разговоре.
            </p>
          </Disclosure>
        </div>
      </div>
    </Dialog>
  )
}
