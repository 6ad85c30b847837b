import { useSyncExternalStore } from 'react'
import {
  getLocalErrors,
  hideLocalErrors,
  LOCAL_ERROR_AREAS,
  type LocalErrorArea,
  showLocalErrors,
  shownLocalErrorsArea,
  subscribeLocalErrors,
} from '@/core/log/errorJournal'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { Select } from '@/look/controls/Field'
import { Dialog } from '@/look/dialogs/Dialog'
import { BayJournal } from '@/shell/errors/BayJournal'
import { errorAreaTitles, errorCodeTexts } from '@/shell/errors/errorTexts'
import { JournalRow } from '@/shell/errors/JournalRow'
import './journal.css'

/** Shows the error journal while `showLocalErrors` asks for it. */
export function LocalErrorsDialogHost() {
  const area = useSyncExternalStore(subscribeLocalErrors, shownLocalErrorsArea)
  return area && <LocalErrorsDialog area={area} />
}

function LocalErrorsDialog({ area }: { area: LocalErrorArea | 'all' }) {
  const all = useSyncExternalStore(subscribeLocalErrors, getLocalErrors)
  const entries = area === 'all' ? all : all.filter((entry) => entry.area === area)
  const readBay = platformBridge()?.bay?.journal
  const showsBay = readBay && (area === 'all' || area === 'bay')
  return (
    <Dialog wide title="Журнал ошибок" closeLabel="Закрыть журнал" focusClose onClose={hideLocalErrors}>
      <Select
        label="Вкладка"
        value={area}
        onChange={(event) => showLocalErrors(event.target.value as LocalErrorArea | 'all')}
      >
        <option value="all">Все вкладки</option>
        {LOCAL_ERROR_AREAS.filter((id) => id !== 'bay' || readBay).map((id) => (
          <option key={id} value={id}>
            {errorAreaTitles[id]}
          </option>
        ))}
      </Select>
      {entries.length > 0 && (
        <ul>
          {entries.map(({ at, area: where, code, count }) => (
            <JournalRow
              key={`${at} ${where} ${code}`}
              at={at}
              title={errorAreaTitles[where]}
              text={errorCodeTexts[code] + (count > 1 ? ` ×${count}` : '')}
            />
          ))}
        </ul>
      )}
      {entries.length === 0 && !showsBay && <p role="status">На этом устройстве пока нет записей.</p>}
      {showsBay && (
        <section>
          {area === 'all' && <h3>{errorAreaTitles.bay}</h3>}
          <BayJournal read={readBay} />
        </section>
      )}
    </Dialog>
  )
}
