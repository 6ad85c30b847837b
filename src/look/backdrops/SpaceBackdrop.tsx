import { useEffect, useRef } from 'react'
import { comets } from '@/look/backdrops/comet'
import { drawStarField, scatterStars, type StarField } from '@/look/backdrops/starField'
import { animateCanvas } from '@/look/canvas/animateCanvas'
import { isMobileDevice } from '@/look/canvas/motion'
import { themeSnapshot } from '@/look/canvas/themeSnapshot'
import './backdrops.css'

const DARK = { star: '236, 238, 245', head: '233, 236, 244', tail: '214, 173, 96' }
const LIGHT = { star: '74, 86, 116', head: '74, 86, 116', tail: '158, 112, 34' }

function startSky(canvas: HTMLCanvasElement, density: number): () => void {
  let sky: StarField = { width: 1, height: 1, stars: [] }
  const drawComets = comets()
  return animateCanvas(canvas, {
    despite: 'setting',
    sharpness: isMobileDevice() ? 1.25 : 2,
    resize: (width, height) => (sky = scatterStars(width, height, density)),
    draw(context, seconds) {
      const colours = themeSnapshot().scheme === 'light' ? LIGHT : DARK
      drawStarField(context, sky, seconds, colours.star)
      if (seconds > 0) drawComets(context, sky, seconds, colours)
    },
  })
}

/** A sky of drifting stars that fills its parent, behind everything else in it. */
export function SpaceBackdrop({ density = 1 }: { density?: number }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => (canvas.current ? startSky(canvas.current, density) : undefined), [density])
  return <canvas ref={canvas} className="space-backdrop" aria-hidden />
}
