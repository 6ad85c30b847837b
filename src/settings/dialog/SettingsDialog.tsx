import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { reportLocalError } from '@/core/log/errorJournal'
import { isMobileShell } from '@/core/platform/detect'
import { onResize } from '@/core/platform/useMobileShell'
import { useSettings } from '@/core/settings/settingsStore'
import { Chip } from '@/look/controls/Chip'
import { Late } from '@/look/controls/Late'
import { Row } from '@/look/controls/Row'
import { Dialog } from '@/look/dialogs/Dialog'
import { Icon } from '@/look/icons/Icon'
import { settingsSections } from '@/settings/dialog/sectionTable'
import './settings.css'

const NARROW = '(max-width: 720px)' // there a roomy dialog fills the window

const isNarrow = () => window.matchMedia(NARROW).matches

interface NavigationProps {
  chosen: string
  onChoose: (section: string) => void
}

/** A column, or one line where there is no room for it. */
function Sections({ chosen, onChoose }: NavigationProps) {
  const narrow = useSyncExternalStore(onResize, isNarrow)
  const list = useRef<HTMLElement>(null)
  useEffect(() => {
    const button = list.current?.querySelector('[aria-pressed="true"], [aria-current]')
    button?.scrollIntoView({ block: 'nearest', inline: 'center' })
  }, [chosen, narrow])
  return (
    <nav ref={list} className="settings-sections" aria-label="Разделы параметров">
      {settingsSections().map(({ id, label, icon }) =>
        narrow ? (
          <Chip key={id} selected={id === chosen} onClick={() => onChoose(id)}>
            <Icon name={icon} size={14} />
            {label}
          </Chip>
        ) : (
          <Row
            key={id}
            leading={<Icon name={icon} size={18} />}
            title={label}
            selected={id === chosen}
            onClick={() => onChoose(id)}
          />
        ),
      )}
    </nav>
  )
}

const noteFailure = () => reportLocalError('app', 'screen')

/** Everything that people can change, and what tells them what is wrong. Each change takes effect at once. */
export function SettingsDialog() {
  const sections = settingsSections()
  const section = useSettings((settings) => settings.section)
  const { setOpen, setSection } = useSettings.getState()
  // Phones have a first section of their own.
  const strayed = isMobileShell() && !sections.some(({ id }) => id === section)
  const chosen = strayed ? sections[0]!.id : section
  useEffect(() => {
    if (strayed) setSection(chosen)
  }, [strayed, chosen, setSection])
  const [page, setPage] = useState<HTMLElement | null>(null)
  useEffect(() => {
    page?.scrollTo({ top: 0 }) // newer browsers answer with a promise, which is no clean-up
  }, [page, chosen])

  const current = sections.find(({ id }) => id === chosen)
  return (
    <Dialog roomy focusClose title="Параметры" onClose={() => setOpen(false)}>
      <div className="settings">
        <Sections chosen={chosen} onChoose={setSection} />
        <section ref={setPage} className="settings-page" aria-label={current?.label ?? 'Параметры'}>
          <h3 className="settings-title">{current?.label ?? 'Параметры'}</h3>
          {current && <Late key={chosen} load={current.load} onFailure={noteFailure} />}
        </section>
      </div>
    </Dialog>
  )
}
