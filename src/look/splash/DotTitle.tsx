import { useEffect, useRef } from 'react'
import { animateCanvas } from '@/look/canvas/animateCanvas'
import { reducedMotion } from '@/look/canvas/motion'
import { fillDisc } from '@/look/canvas/shapes'
import { themeSnapshot } from '@/look/canvas/themeSnapshot'
import { layoutDotTitle } from '@/look/splash/dotGlyphs'
import './splash.css'

/** Each dot leaves a little after the one before it. */
const NEXT_DOT_MS = 8
const FLIGHT_MS = 700

const DARK = '233, 236, 244'
const LIGHT = '44, 50, 66'

interface Dot {
  x: number
  y: number
  startX: number
  startY: number
}

function startTitle(canvas: HTMLCanvasElement, text: string, compact: boolean): () => void {
  const arrived = reducedMotion().matches
  const start = performance.now()
  let dots: Dot[] = []
  return animateCanvas(canvas, {
    despite: 'everything', // nothing but a twinkle remains
    sharpness: 2,
    resize(width, height) {
      dots = layoutDotTitle(text, width, height).map(({ x, y }) => ({
        x,
        y,
        startX: x + (Math.random() - 0.5) * 0.9 * width,
        startY: y + (Math.random() - 0.5) * 1.2 * height,
      }))
    },
    draw(context) {
      const now = performance.now()
      const colour = themeSnapshot().scheme === 'light' ? LIGHT : DARK
      for (const [index, { x, y, startX, startY }] of dots.entries()) {
        const flown = (now - start - index * NEXT_DOT_MS) / FLIGHT_MS
        const left = arrived ? 0 : (1 - Math.min(1, Math.max(0, flown))) ** 2
        const twinkle = 0.75 + 0.25 * Math.sin(now / 420 + x)
        const place = [x + (startX - x) * left, y + (startY - y) * left] as const
        fillDisc(context, ...place, compact ? 1.6 : 2.1, `rgba(${colour}, ${0.55 + 0.4 * twinkle})`)
      }
    },
  })
}

/** A word whose dots fly in from all around. */
export function DotTitle({ text, compact = false }: { text: string; compact?: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => (canvas.current ? startTitle(canvas.current, text, compact) : undefined), [text, compact])
  return <canvas ref={canvas} className={`dot-title${compact ? ' compact' : ''}`} role="img" aria-label={text} />
}
