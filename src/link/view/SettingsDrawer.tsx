import { useState } from 'react'
import { useDeskState } from '@/link/desk/deskState'
import { setDeskQuality } from '@/link/desk/quality'
import { requestDeskMonitor } from '@/link/desk/showMonitor'
import { toggleVoice } from '@/link/view/deskActions'
import { DrawerHead } from '@/link/view/DrawerHead'
import type { StageView } from '@/link/view/stageView'
import { Chip } from '@/look/controls/Chip'
import { Choice } from '@/look/controls/Choice'
import { Icon } from '@/look/icons/Icon'

const QUALITIES = [
  { id: 'auto', label: 'Качество: авто' },
  { id: 'sharp', label: 'Чётко' },
  { id: 'fast', label: 'Быстро' },
] as const

interface SettingsDrawerProps {
  view: StageView
  onPickFiles: () => void
  onHideDock: () => void
  onClose: () => void
}

export function SettingsDrawer({ view, onPickFiles, onHideDock, onClose }: SettingsDrawerProps) {
  const desk = useDeskState()
  const isZoomed = view.shown((shown) => shown.zoom > 1.05)
  const isOrdinary = !desk.trusted
  const [asked, setAsked] = useState('')
  const ask = (id: string) => {
    requestDeskMonitor(id)
    setAsked(id)
  }
  if (asked && asked === desk.watching) setAsked('')
  const awaited = desk.monitors.find(({ id }) => id === asked)
  const wish = awaited ? `Просим показать «${awaited.name}»…` : 'Попросить другой монитор'
  const monitorHint = desk.peerArmed ? 'Монитор' : wish
  return (
    <section className="link-drawer" aria-label="Настройки сеанса">
      <DrawerHead closeLabel="Закрыть меню" onClose={onClose}>
        <strong>Параметры управления</strong>
      </DrawerHead>
      <div className="link-settings">
        {isOrdinary && desk.hasShown && desk.monitors.some(({ id }) => id !== desk.watching) && (
          <div role="group" aria-label="Монитор" className="link-settings-monitors">
            <span className="ui-hint" role="status">
              {monitorHint}
            </span>
            <div>
              {desk.monitors.map(({ id, name }) => (
                <Chip key={id} selected={desk.watching === id} onClick={() => ask(id)}>
                  <Icon name="monitor" size={16} />
                  {name}
                </Chip>
              ))}
            </div>
          </div>
        )}
        <div title="Качество картинки">
          <Choice label="Качество" options={QUALITIES} value={desk.quality} onChange={setDeskQuality} />
        </div>
        <div className="link-settings-tools">
          <Chip onClick={view.toggleZoom}>{isZoomed ? 'Масштаб 1:1' : 'Увеличить 2.2×'}</Chip>
          {isOrdinary && (
            <Chip onClick={onPickFiles}>
              <Icon name="file" size={16} />
              Послать файл
            </Chip>
          )}
          {isOrdinary && desk.voiceReady && (
            <Chip selected={desk.micOn} onClick={toggleVoice}>
              <Icon name={desk.micOn ? 'mic' : 'mic-off'} size={16} />
              {desk.micOn ? 'Голос вкл.' : 'Голос (без звука)'}
            </Chip>
          )}
          <Chip onClick={onHideDock}>
            <Icon name="fullscreen" size={16} />
            Скрыть панель
          </Chip>
        </div>
      </div>
      {isOrdinary && <TransferNotes />}
      <p className="ui-hint">
        Тачпад: 1 палец двигает курсор · тап – ЛКМ · долгий тап или тап двумя – ПКМ · 2 пальца – прокрутка и масштаб.
      </p>
    </section>
  )
}

/** How files and the clipboard fare. */
export function TransferNotes() {
  const fileNote = useDeskState((desk) => desk.fileNote)
  const clipNote = useDeskState((desk) => desk.clipNote)
  return [fileNote, clipNote].map(
    (note, place) =>
      note && (
        <p key={place === 0 ? 'file' : 'clip'} role="status" className="link-transfer" dir="auto">
          {note}
        </p>
      ),
  )
}
