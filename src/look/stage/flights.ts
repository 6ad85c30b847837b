/** What the stage says about the program's condition. */
export type StageFlight =
  | 'steady'
  | 'guest'
  | 'offline'
  | 'connecting'
  | 'attention'
  | 'update-available'
  | 'update-downloading'
  | 'update-ready'

interface Motion {
  /** How fast time goes in the disk. */
  orbitSpeed: number
  /** Radians a second. */
  spinSpeed: number
  /** Factors of the planet's size and light. */
  radius: number
  brightness: number
  /** Light of the disk. */
  dust: number
  /** Of the disk, in radians. */
  tilt: number
}

/** From 0 for none, except the size of the points. */
interface Surface {
  pointSize: number
  /** Broken into three slabs. */
  fracture: number
  /** A line of light that sweeps over it. */
  scan: number
  /** Points drift away, until they are assembled. */
  loose: number
  /** A bright equator. */
  ridge: number
  /** How much of the look's colour. */
  accent: number
}

/** All of it can change a little with every frame. `assembly` is 1 when every point is in its place. */
export type StageLook = Motion & Surface & { assembly: number }

const FLIGHT_PRESETS: Record<StageFlight, Motion> = {
  steady: { orbitSpeed: 0.9, spinSpeed: 0.12, radius: 1, brightness: 1, dust: 0.85, tilt: 0.62 },
  guest: { orbitSpeed: 0.34, spinSpeed: 0.06, radius: 0.95, brightness: 0.78, dust: 0.42, tilt: 0.55 },
  offline: { orbitSpeed: 0.08, spinSpeed: 0.015, radius: 0.88, brightness: 0.51, dust: 0.18, tilt: 0.44 },
  connecting: { orbitSpeed: 2.25, spinSpeed: 0.29, radius: 0.94, brightness: 0.95, dust: 0.87, tilt: 0.73 },
  attention: { orbitSpeed: 0.43, spinSpeed: 0.07, radius: 0.97, brightness: 0.82, dust: 0.55, tilt: 0.83 },
  'update-available': { orbitSpeed: 1.32, spinSpeed: 0.18, radius: 1.025, brightness: 1, dust: 1.08, tilt: 0.69 },
  'update-downloading': { orbitSpeed: 1.75, spinSpeed: 0.22, radius: 1, brightness: 0.94, dust: 0.85, tilt: 0.72 },
  'update-ready': { orbitSpeed: 0.84, spinSpeed: 0.12, radius: 1.05, brightness: 1, dust: 1.15, tilt: 0.62 },
}

const WHOLE: Surface = { pointSize: 1, fracture: 0, scan: 0, loose: 0, ridge: 0, accent: 0 }

const SHELL_PRESETS: Record<StageFlight, Surface> = {
  steady: WHOLE,
  guest: { ...WHOLE, pointSize: 0.78, loose: 0.1 },
  offline: { ...WHOLE, pointSize: 0.77, fracture: 1, accent: 0.55 },
  connecting: { ...WHOLE, pointSize: 0.91, scan: 1 },
  attention: { ...WHOLE, pointSize: 0.87, fracture: 0.25, ridge: 0.7, accent: 0.7 },
  'update-available': { ...WHOLE, pointSize: 0.89, loose: 0.72, accent: 0.2 },
  'update-downloading': { ...WHOLE, loose: 1, accent: 0.22 },
  'update-ready': { ...WHOLE, pointSize: 1.04, ridge: 1, accent: 0.3 },
}

/** What the stage moves toward. */
export function stageLook(flight: StageFlight, downloadPercent: number): StageLook {
  const assembly = flight === 'update-ready' ? 1 : flight === 'update-downloading' ? downloadPercent / 100 : 0
  return { ...FLIGHT_PRESETS[flight], ...SHELL_PRESETS[flight], assembly }
}

/** How much of the ring is filled, in percent; nothing when there is no update. */
export function orbitProgress(flight: StageFlight, downloadPercent: number): number | undefined {
  if (flight === 'update-available') return 22
  if (flight === 'update-ready') return 100
  return flight === 'update-downloading' ? downloadPercent : undefined
}
