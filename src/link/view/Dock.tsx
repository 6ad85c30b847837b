import { showToast } from '@/core/notify/toast'
import { getDeskState, useDeskState } from '@/link/desk/deskState'
import type { LinkControlMode } from '@/link/view/controlMode'
import { toggleVoice } from '@/link/view/deskActions'
import type { StageView } from '@/link/view/stageView'
import { Badge } from '@/look/controls/Badge'
import { Chip } from '@/look/controls/Chip'
import { IconButton } from '@/look/controls/IconButton'

export type Drawer = 'keyboard' | 'chat' | 'settings'

const MODES: readonly { id: LinkControlMode; label: string }[] = [
  { id: 'touchpad', label: 'Тачпад' },
  { id: 'direct', label: 'Касание' },
  { id: 'pan', label: 'Обзор' },
]

interface DockProps {
  view: StageView
  drawer: Drawer | null
  unread: number
  onToggle: (drawer: Drawer) => void
}

/** The tools under the picture. */
export function Dock({ view, drawer, unread, onToggle }: DockProps) {
  const desk = useDeskState()
  const mode = view.shown((shown) => shown.mode)
  const dragLock = view.shown((shown) => shown.dragLock)
  const toggle = (which: Drawer) => ({ 'aria-pressed': drawer === which, onClick: () => onToggle(which) })
  const withControl = (act: () => void) => () =>
    getDeskState().peerArmed ? act() : showToast('Сначала включите «Разрешить управление» на компьютере.')
  return (
    <div
      className="link-dock"
      role="toolbar"
      aria-label="Управление экраном"
      onMouseDown={(event) => event.preventDefault()} // the keyboard stays with the picture
    >
      <div role="group" aria-label="Режим управления">
        {MODES.map(({ id, label }) => (
          <Chip key={id} selected={mode === id} onClick={() => view.setMode(id)}>
            {label}
          </Chip>
        ))}
      </div>
      <div>
        {desk.trusted !== 'view' && (
          <>
            <Chip
              title="Правая кнопка мыши"
              data-each-press
              disabled={!desk.peerArmed}
              onClick={withControl(() => view.click(true))}
            >
              ПКМ
            </Chip>
            <Chip
              title="Удерживать левую кнопку для перетаскивания"
              selected={dragLock}
              disabled={!desk.peerArmed}
              onClick={withControl(view.toggleDragLock)}
            >
              Тянуть
            </Chip>
            <Chip
              title="Клавиатура и горячие клавиши"
              selected={drawer === 'keyboard'}
              onClick={() => onToggle('keyboard')}
            >
              Клавиши
            </Chip>
          </>
        )}
        {!desk.trusted && desk.voiceReady && (
          <IconButton
            icon={desk.micOn ? 'mic' : 'mic-off'}
            label={desk.micOn ? 'Выключить голос' : 'Включить голос'}
            title={desk.micOn ? 'Выключить голосовой диалог' : 'Включить голосовой диалог (по умолчанию без звука)'}
            aria-pressed={desk.micOn}
            className={desk.peerVoice && !desk.micOn ? 'link-ringing' : ''}
            onClick={toggleVoice}
          />
        )}
        {!desk.trusted && (
          <IconButton icon="chat" label="Чат сеанса" {...toggle('chat')}>
            <Badge count={unread} label="непрочитанных" />
          </IconButton>
        )}
        <IconButton icon="more" label="Параметры управления" {...toggle('settings')} />
      </div>
    </div>
  )
}
