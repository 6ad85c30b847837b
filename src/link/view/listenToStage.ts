import { getDeskState } from '@/link/desk/deskState'
import { sendDeskKey } from '@/link/desk/sendInput'
import { mouseInput, onStageWheel } from '@/link/view/stageMouse'
import { touchInput } from '@/link/view/stageTouch'
import type { StageView } from '@/link/view/stageView'

/** Passes on the keys that reach the stage, and lets go of those whose release goes elsewhere, as after Alt+Tab. */
function keyInput() {
  const down = new Set<string>()
  const pass = (event: KeyboardEvent) => {
    if (!getDeskState().peerArmed) return down.clear()
    event.preventDefault()
    const isDown = event.type === 'keydown'
    if (isDown) down.add(event.code)
    else down.delete(event.code)
    sendDeskKey(event.code, isDown)
  }
  const release = () => {
    for (const code of down) sendDeskKey(code, false)
    down.clear()
  }
  return { pass, release }
}

/** Everything that a user does on the stage. The answer stops listening and leaves nothing pressed. */
export function listenToStage(view: StageView, stage: HTMLElement): () => void {
  const mouse = mouseInput(view)
  const touch = touchInput(view)
  const keys = keyInput()
  const stop = new AbortController()
  const { signal } = stop
  const on = <K extends keyof HTMLElementEventMap>(type: K, listener: (event: HTMLElementEventMap[K]) => void) =>
    stage.addEventListener(type, listener, { signal, passive: false })
  const onPointer = (type: 'down' | 'move' | 'up' | 'cancel') =>
    on(`pointer${type}`, (event) => {
      if (!view.isViewer()) return
      const input = event.pointerType === 'touch' ? touch : mouse
      if (type === 'down' || type === 'move') input[type](event)
      else input.up(event, type === 'cancel')
    })

  for (const type of ['down', 'move', 'up', 'cancel'] as const) onPointer(type)
  on('wheel', (event) => onStageWheel(view, event))
  on('contextmenu', (event) => event.preventDefault())
  on('keydown', keys.pass)
  on('keyup', keys.pass)
  on('blur', keys.release)
  view.window.addEventListener('blur', keys.release, { signal })
  return () => {
    stop.abort()
    keys.release()
    touch.stop()
  }
}
