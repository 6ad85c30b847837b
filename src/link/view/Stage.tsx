import { useEffect, useRef } from 'react'
import { attachDeskVideo } from '@/link/desk/deskVideo'
import { listenToStage } from '@/link/view/listenToStage'
import type { StageView } from '@/link/view/stageView'

/** The picture, and where mouse, fingers and keys go to the other computer. */
export function Stage({ view, isTyping }: { view: StageView; isTyping: boolean }) {
  const stage = useRef<HTMLDivElement>(null)
  const picture = useRef<HTMLDivElement>(null)
  const video = useRef<HTMLVideoElement>(null)
  const mode = view.shown((shown) => shown.mode)
  const ring = view.shown((shown) => shown.ring)

  useEffect(() => {
    const [surface, screen] = [stage.current!, video.current!]
    view.attach(surface, picture.current!)
    const stop = listenToStage(view, surface)
    const measure = () => view.setVideoSize(screen.videoWidth, screen.videoHeight)
    screen.addEventListener('loadedmetadata', measure)
    screen.addEventListener('resize', measure)
    const { ResizeObserver: Observer } = view.window as Window & typeof globalThis
    const sizes = new Observer(measure)
    sizes.observe(surface)
    attachDeskVideo(screen)
    view.focus()
    return () => {
      sizes.disconnect()
      stop()
      view.detach()
      attachDeskVideo(null)
    }
  }, [view])

  return (
    <div
      ref={stage}
      className={`link-stage${mode === 'pan' ? ' link-stage-pan' : ''}`}
      tabIndex={0}
      role="application"
      aria-label="Экран компьютера"
      // A tap leaves the focus in the text field, and with it a phone's keyboard. A mouse takes it all the same.
      onMouseDown={(event) => isTyping && event.preventDefault()}
    >
      <div ref={picture} className="link-picture">
        <video ref={video} muted autoPlay playsInline />
      </div>
      {ring && (
        <span
          key={ring.id}
          className={`link-ring${ring.right ? ' link-ring-right' : ''}`}
          style={{ left: ring.x, top: ring.y }}
        />
      )}
    </div>
  )
}
