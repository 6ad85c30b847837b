import { useId } from 'react'

/** A planet with its moon on a dotted orbit. The moon rests where motion is off. */
export function ServicesHeaderArt() {
  const id = useId()
  return (
    <svg className="services-art" viewBox="0 0 640 220" preserveAspectRatio="xMaxYMid slice" aria-hidden>
      <defs>
        <pattern id={`${id}-stars`} width="38" height="38" patternUnits="userSpaceOnUse">
          <circle cx="6" cy="9" r="0.8" />
          <circle cx="25" cy="19" r="0.5" />
          <circle cx="14" cy="31" r="0.6" />
        </pattern>
        <radialGradient id={`${id}-glow`} cx="74%" cy="40%" r="46%">
          <stop offset="0" className="services-art-glow" />
          <stop offset="1" className="services-art-dark" />
        </radialGradient>
      </defs>
      <rect width="640" height="220" fill={`url(#${id}-stars)`} className="services-art-stars" />
      <rect width="640" height="220" fill={`url(#${id}-glow)`} />
      <g transform="rotate(-18 480 96)">
        <ellipse className="services-art-orbit" cx="480" cy="96" rx="150" ry="40" />
        <circle className="services-art-planet" cx="480" cy="96" r="30" />
        <circle className="services-art-core" cx="480" cy="96" r="19" />
        <circle className="services-art-moon" r="4.5" />
      </g>
    </svg>
  )
}
