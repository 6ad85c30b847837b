import type { SVGProps } from 'react'
import { EMBLEM_GLYPHS } from './emblemGlyphs'
import { ORBIT_ICON_GLYPHS } from './glyphs'
import { LINE_ICON_GLYPHS } from './lineGlyphs'
import './icons.css'

export type IconName = keyof typeof ORBIT_ICON_GLYPHS | keyof typeof LINE_ICON_GLYPHS
export type EmblemName = keyof typeof EMBLEM_GLYPHS

const SQUARE: SVGProps<SVGSVGElement> = {
  strokeWidth: 1.7,
  strokeLinecap: 'square',
  strokeLinejoin: 'miter',
  strokeMiterlimit: 10,
}
const ROUND: SVGProps<SVGSVGElement> = { strokeWidth: 1.6, strokeLinecap: 'round', strokeLinejoin: 'round' }

const CANVAS: SVGProps<SVGSVGElement> = {
  viewBox: '0 0 24 24',
  fill: 'none',
  stroke: 'currentColor',
  role: 'presentation',
  'aria-hidden': true,
}

const has = <T extends object>(glyphs: T, name: PropertyKey): name is keyof T => Object.hasOwn(glyphs, name)

/** A pictogram in the colour of the text around it. An unknown name leaves its place empty. */
export function Icon({ name, size = 20, className = '' }: { name: IconName; size?: number; className?: string }) {
  const orbit = has(ORBIT_ICON_GLYPHS, name)
  const square = orbit || name === 'fan' || name === 'more-radial'
  return (
    <svg
      {...CANVAS}
      {...(square ? SQUARE : ROUND)}
      width={size}
      height={size}
      className={`ic${orbit ? ' ic-orbit' : ''} ${className}`.trimEnd()}
    >
      {orbit ? ORBIT_ICON_GLYPHS[name] : has(LINE_ICON_GLYPHS, name) ? LINE_ICON_GLYPHS[name] : null}
    </svg>
  )
}

/** One of the three emblems of the main navigation. */
export function EmblemIcon({ name, size = 24 }: { name: EmblemName; size?: number }) {
  return (
    <svg {...CANVAS} {...SQUARE} width={size} height={size} className="ic ic-orbit">
      {EMBLEM_GLYPHS[name]}
    </svg>
  )
}
