/** In units of the robot's own, y downwards. */
export interface RobotPoint {
  x: number
  y: number
}

/** What of those units a picture of the whole robot shows. */
export const ROBOT_VIEW_BOX = '38 4 144 188'

export const robotHead = { x: 110, y: 61, radius: 49 }

/** Arms, then legs, the left one on the screen first: rods from the body to hand and foot, as the robot stands still. */
export const robotLimbs = [
  { root: { x: 79, y: 99 }, tip: { x: 44, y: 154 } },
  { root: { x: 141, y: 99 }, tip: { x: 176, y: 154 } },
  { root: { x: 97, y: 108 }, tip: { x: 82, y: 185 } },
  { root: { x: 123, y: 108 }, tip: { x: 138, y: 185 } },
] as const satisfies { root: RobotPoint; tip: RobotPoint }[]

/** All four rods as one SVG path. */
export const robotLimbsPath = robotLimbs.map(({ root, tip }) => `M${root.x} ${root.y}L${tip.x} ${tip.y}`).join(' ')

export const robotCheekCenters = [
  { x: 87.5, y: 71 },
  { x: 132.5, y: 71 },
] as const satisfies RobotPoint[]

/** The seam across the lower part of the head, as an SVG path. */
export const robotSeamPath = 'M69 88q41 19 82 0'
