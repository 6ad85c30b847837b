import type { ReactNode } from 'react'
import type { LOOK_PALETTES } from '@/core/theme/palettes'

const RAYS =
  'M12 2.5v2.2M12 19.3v2.2M2.5 12h2.2M19.3 12h2.2M5.3 5.3l1.6 1.6M17.1 17.1l1.6 1.6M18.7 5.3l-1.6 1.6M6.9 17.1l-1.6 1.6'

/** A picture for each palette, in the colour of the text around it. */
export const LOOK_ICON_GLYPHS: Record<(typeof LOOK_PALETTES)[number]['icon'], ReactNode> = {
  sun: (
    <>
      <circle cx="12" cy="12" r="4.2" />
      <path d={RAYS} />
    </>
  ),
  gem: <path d="M7 4.5h10l4 5-9 10.5L3 9.5zM3 9.5h18M7 4.5l2 5 3 10.5 3-10.5 2-5M9 9.5l3-5 3 5" />,
  spark: (
    <path d="M10.5 3.5c.7 4.3 2.3 5.9 6.5 6.6-4.2.7-5.8 2.3-6.5 6.6-.7-4.3-2.3-5.9-6.5-6.6 4.2-.7 5.8-2.3 6.5-6.6zM18 15.5c.3 1.8 1 2.5 2.8 2.8-1.8.3-2.5 1-2.8 2.8-.3-1.8-1-2.5-2.8-2.8 1.8-.3 2.5-1 2.8-2.8z" />
  ),
  orbit: (
    <>
      <circle cx="12" cy="12" r="5" />
      <ellipse cx="12" cy="12" rx="10" ry="3.6" transform="rotate(-24 12 12)" />
      <path d="M10.4 7.4c-1.5 2.8-1.5 6.4 0 9.2M13.6 7.4c1.5 2.8 1.5 6.4 0 9.2" />
    </>
  ),
  aurora: (
    <path d="M3 9.5c3-4 6 1.5 9-1.5s6-3.5 9-1M3 14.5c3-4 6 1.5 9-1.5s6-3.5 9-1M6.5 17v2.8M12 16.2V20M17.5 15.2V19" />
  ),
  planet: (
    <>
      <circle cx="10" cy="14" r="6.3" />
      <circle cx="8.4" cy="15.4" r="1.7" />
      <path d="M14.5 9.5 21 3M16.8 3H21v4.2M3.5 5.5h3M19 17.5h2.2" />
    </>
  ),
  hexagon: <path d="M12 2.8l8 4.6v9.2l-8 4.6-8-4.6V7.4zM4 7.4l8 4.6 8-4.6M12 12v9.2" />,
  eclipse: (
    <>
      <circle cx="12" cy="12" r="4.6" />
      <path d="M13.8 7.8a4.6 4.6 0 0 1 0 8.4 6.6 6.6 0 0 0 0-8.4z" />
      <path d={RAYS} />
    </>
  ),
  terminal: (
    <>
      <rect x="3" y="4.5" width="18" height="15" rx="2.5" />
      <path d="M7 9l3 3-3 3M12.5 15.5H17" />
    </>
  ),
}
