import { type CSSProperties, useEffect, useRef } from 'react'
import { onWindowModeChange, windowMode } from '@/core/window/windowMode'

/** A saying that crawls through the empty field. The second copy makes the loop seamless. */
export function HintMarquee({ text }: { text: string }) {
  const seconds = Math.max(16, 0.38 * text.length)
  const track = useRef<HTMLDivElement>(null)
  useEffect(() => crawl(track.current!), [])
  return (
    <div className="hint" aria-hidden style={{ '--hint-s': `${seconds}s` } as CSSProperties}>
      <div className="hint-track" ref={track}>
        <span>{text}</span>
        <span>{text}</span>
      </div>
    </div>
  )
}

/**
 * It crawls all day. The browser moves it without the page, and by whole pixels of the screen: smoothly it would compose
 * every frame for what nobody sees.
 */
function crawl(track: HTMLElement): () => void {
  const width = new ResizeObserver(() =>
    track.style.setProperty('--hint-steps', `${Math.max(1, Math.round(track.offsetWidth * devicePixelRatio))}`),
  )
  const rest = () => (track.style.animationPlayState = windowMode() === 'shown' ? 'running' : 'paused')
  width.observe(track)
  rest()
  const stop = onWindowModeChange(rest)
  return () => {
    width.disconnect()
    stop()
  }
}
