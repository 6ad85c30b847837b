import type { CSSProperties } from 'react'

/** A saying that crawls through the empty field. The second copy makes the loop seamless. */
export function HintMarquee({ text }: { text: string }) {
  const seconds = Math.max(16, 0.38 * text.length)
  return (
    <div className="hint" aria-hidden style={{ '--hint-s': `${seconds}s` } as CSSProperties}>
      <div className="hint-track">
        <span>{text}</span>
        <span>{text}</span>
      </div>
    </div>
  )
}
