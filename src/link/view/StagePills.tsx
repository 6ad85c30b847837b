import { type DeskState, useDeskState } from '@/link/desk/deskState'
import { toggleVoice } from '@/link/view/deskActions'
import type { StageView } from '@/link/view/stageView'
import { Icon } from '@/look/icons/Icon'

function stateOf({ sharing, hasShown, peerArmed, trusted }: DeskState): string {
  if (!sharing && hasShown && !trusted) return 'Монитор отключился. Другой – в параметрах управления.'
  if (!sharing) return trusted ? 'Ждём разрешённый экран.' : 'Ждём, пока на компьютере выберут монитор.'
  if (peerArmed) return ''
  return trusted === 'view' ? 'Доверенный просмотр' : 'Только просмотр · включите управление на компьютере'
}

/** How the picture stands, over its upper edge. Only the buttons keep presses from the picture. */
export function StagePills({ view }: { view: StageView }) {
  const state = useDeskState(stateOf)
  const sharing = useDeskState((desk) => desk.sharing)
  const isCalled = useDeskState((desk) => !desk.trusted && desk.voiceReady && desk.peerVoice && !desk.micOn)
  const zoom = view.shown((shown) => (shown.zoom > 1.02 ? shown.zoom.toFixed(1) : ''))
  const dragLock = view.shown((shown) => shown.dragLock)
  return (
    <div className="link-pills">
      {state && (
        <span className="link-pill" role="status">
          {sharing && <Icon name="eye" size={16} />}
          {state}
        </span>
      )}
      {zoom && (
        <button type="button" className="link-pill" onClick={view.resetZoom}>
          {zoom}× · 1:1
        </button>
      )}
      {dragLock && (
        <button type="button" className="link-pill link-pill-strong" onClick={view.toggleDragLock}>
          Перетаскивание · отпустить
        </button>
      )}
      {isCalled && (
        <button type="button" className="link-pill link-pill-strong" onClick={toggleVoice}>
          <Icon name="mic" size={16} />
          Собеседник включил голос · Ответить
        </button>
      )}
    </div>
  )
}
