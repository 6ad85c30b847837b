import { useEffect, useRef } from 'react'
import { setLinkControl } from '@/link/desk/control'
import { type DeskState, useDeskState } from '@/link/desk/deskState'
import { attachDeskVideo } from '@/link/desk/deskVideo'
import { shareLinkMonitor } from '@/link/desk/showMonitor'
import { reportProblem, toggleVoice } from '@/link/view/deskActions'
import { SessionChat } from '@/link/view/SessionChat'
import type { SideServices } from '@/link/view/SessionView'
import { TransferNotes } from '@/link/view/SettingsDrawer'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { Icon } from '@/look/icons/Icon'

const show = (id: string) => void reportProblem(shareLinkMonitor(id))

function voiceText({ micOn, peerVoice }: DeskState): string {
  if (micOn) return 'Голос вкл.'
  return peerVoice ? 'Ответить голосом' : 'Голос (без звука)'
}

/** The session on the computer that is seen, and between two devices without a screen to show. */
export function DeskCard({ draft, onDraft, onPickFiles }: SideServices) {
  const desk = useDeskState()
  const video = useRef<HTMLVideoElement>(null)
  useEffect(() => {
    attachDeskVideo(video.current)
    return () => attachDeskVideo(null)
  }, [])

  const { role, trusted, sharing, armed, monitors, watching, wanted } = desk
  const isHost = role === 'host'
  const isStandby = isHost && !sharing
  return (
    <div className="link-desk">
      <div className="link-desk-state">
        {trusted && (
          <span className="link-pill link-pill-strong">
            {trusted === 'view' ? 'Доверенный сеанс · только просмотр' : 'Доверенный сеанс · экран и управление'}
          </span>
        )}
        <span role="status">{desk.note || 'Канал Link'}</span>
      </div>
      {isStandby && monitors.length > 0 && (
        <div className="link-monitors" role="group" aria-label="Выбор монитора">
          {monitors.map(({ id, name }) => (
            <button key={id} type="button" className="link-monitor" onClick={() => show(id)}>
              <Icon name="monitor" size={32} />
              <strong>{name}</strong>
              <span className="link-pill link-pill-strong">Показать экран</span>
            </button>
          ))}
        </div>
      )}
      <video
        ref={video}
        className="link-desk-picture"
        hidden={isStandby || role === 'files' || role === ''}
        tabIndex={-1}
        muted
        autoPlay
        playsInline
      />
      <div className="ui-buttons">
        {isHost && sharing && trusted !== 'view' && (
          <Button
            kind={armed ? 'danger' : 'filled'}
            icon={armed ? 'lock' : 'unlock'}
            onClick={() => void reportProblem(setLinkControl(!armed))}
          >
            {armed ? 'Запретить управление' : 'Разрешить управление'}
          </Button>
        )}
        {isHost &&
          sharing &&
          !trusted &&
          monitors.map(({ id, name }) => (
            <Chip
              key={id}
              selected={id === watching}
              className={id === wanted ? 'link-ringing' : ''}
              onClick={() => show(id)}
            >
              <Icon name="monitor" size={16} />
              {name}
            </Chip>
          ))}
        {!trusted && (
          <Button icon="file" title="Или перетащите файлы в это окно" onClick={onPickFiles}>
            Послать файл
          </Button>
        )}
      </div>
      {!trusted && <TransferNotes />}
      {!trusted && desk.voiceReady && (
        <div className="ui-buttons">
          <Chip
            selected={desk.micOn}
            className={desk.peerVoice && !desk.micOn ? 'link-ringing' : ''}
            title={desk.micOn ? 'Выключить голосовой диалог' : 'Включить голосовой диалог (по умолчанию без звука)'}
            onClick={toggleVoice}
          >
            <Icon name={desk.micOn ? 'mic' : 'mic-off'} size={16} />
            {voiceText(desk)}
          </Chip>
        </div>
      )}
      {!trusted && <SessionChat draft={draft} onDraft={onDraft} />}
      {!trusted && isHost && monitors.length === 0 && (
        <p className="ui-hint">Мониторы появятся, когда канал откроется.</p>
      )}
    </div>
  )
}
