/** One dancer's expression. Sizes are in the units of the robot's figure. */
export interface DanceFace {
  eyeWidth: number
  eyeHeight: number
  /** The share of the eye that is closed. */
  eyelid: number
  /** Above 0 the brows plead, below they frown. */
  brows: number
  opening: number
  mouthWidth: number
  smile: number
  /** Their opacity. */
  cheeks: number
}
