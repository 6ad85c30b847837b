import { type ReactNode, useState } from 'react'
import { reportLocalError, showLocalErrors } from '@/core/log/errorJournal'
import { type ServiceArea, serviceTitles } from '@/core/serviceTitles'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Late } from '@/look/controls/Late'
import { ScreenTitle } from '@/look/controls/ScreenTitle'
import { Dialog } from '@/look/dialogs/Dialog'
import { Icon } from '@/look/icons/Icon'
import { ServiceScene } from '@/look/scenes/ServiceScene'
import './header.css'

const loadGuide = async () => (await import('@/passport/header/ServiceGuideDialog')).ServiceGuideDialog

interface ServiceHeaderProps {
  id: ServiceArea
  /** The small picture beside the title; "tools" is a wrench that stands still. */
  scene: string
  onBack?: () => void
  /** In a row of their own below the title. */
  actions?: ReactNode
}

/** The head that the pages of the services and the list of cabins share. */
export function ServiceHeader({ id, scene, onBack, actions }: ServiceHeaderProps) {
  const [guideOpen, setGuideOpen] = useState(false)
  const { title, english } = serviceTitles[id]
  const closeGuide = () => setGuideOpen(false)
  return (
    <header className="hub-head">
      <div className="hub-head-title">
        {onBack && <IconButton icon="arrow-left" label="Назад" onClick={onBack} />}
        <ScreenTitle>
          <span className="hub-head-names">
            <span>{title}</span>
            <span lang="en" aria-hidden>
              {english}
            </span>
          </span>
        </ScreenTitle>
        <Button
          small
          kind="plain"
          aria-label="Инструкция"
          title="Инструкция"
          aria-haspopup="dialog"
          aria-expanded={guideOpen}
          onClick={() => setGuideOpen(true)}
        >
          <span className="ui-help-mark" aria-hidden>
            ?
          </span>
          <span className="hub-head-word">Инструкция</span>
        </Button>
        <IconButton icon="log" label="Журнал ошибок" aria-haspopup="dialog" onClick={() => showLocalErrors(id)} />
      </div>
      <div className="hub-head-scene" aria-hidden>
        {scene === 'tools' ? <Icon name="wrench" size={30} /> : <ServiceScene kind={scene} />}
      </div>
      {actions && <div className="hub-head-actions">{actions}</div>}
      {guideOpen && (
        <Late
          load={loadGuide}
          props={{ id, onClose: closeGuide }}
          onFailure={() => reportLocalError(id, 'screen')}
          frame={(words) => (
            <Dialog title={title} onClose={closeGuide}>
              {words}
            </Dialog>
          )}
        />
      )}
    </header>
  )
}
