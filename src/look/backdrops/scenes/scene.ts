/** What a scene is drawn from. Its middle is the context's origin. */
export interface SceneView {
  /** How far it reaches, in pixels. */
  size: number
  /** Seconds since it began. */
  time: number
  /** Red, green and blue. */
  tint: string
  /** Leave half of it out. */
  sparse: boolean
}
