import { type CSSProperties, useEffect, useRef } from 'react'
import { animate } from '@/look/canvas/frameLoop'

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

/** It crawls all day. Run by the browser, its animation would have the page composed for every frame of the screen. */
const crawl = (track: HTMLElement): (() => void) =>
  animate(track, {
    fps: { full: 30, light: 15 }, // on one beat with the passport's liquid
    draw(seconds) {
      for (const pass of track.getAnimations()) pass.currentTime = Number(pass.currentTime) + seconds * 1000
    },
  })
