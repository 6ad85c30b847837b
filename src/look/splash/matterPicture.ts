import type { Picture } from '@/look/canvas/surface'
import { buildMatterShape, MATTER_SHAPES } from '@/look/splash/matterShapes'
import { drawPointCloud, type MatterColours, matterLayout } from '@/look/splash/pointCloud'

const PITCH = 0.28

export interface MatterOrder {
  /** How many. */
  particles: number
  centered: boolean
}

/** One moment: `share` of the way from a figure to the next. */
export interface MatterFrame {
  figure: number
  next: number
  share: number
  yaw: number
  colours: MatterColours
}

export function matterPicture({ particles, centered }: MatterOrder): Picture<MatterFrame> {
  const empty = () => ({ figure: -1, points: new Float32Array(3 * particles) })
  let [here, there] = [empty(), empty()]
  const between = new Float32Array(3 * particles)
  let layout = matterLayout(1, 1, centered)
  let last: MatterFrame | undefined

  const build = (cloud: typeof here, figure: number) => {
    if (cloud.figure === figure) return
    buildMatterShape(cloud.points, particles, MATTER_SHAPES[figure]!)
    cloud.figure = figure
  }
  const shown = ({ figure, next, share }: MatterFrame) => {
    if (there.figure === figure) [here, there] = [there, here]
    build(here, figure)
    if (share === 0) return here.points
    build(there, next)
    for (let i = 0; i < between.length; i++) between[i] = here.points[i]! + (there.points[i]! - here.points[i]!) * share
    return between
  }
  return {
    resize: (width, height) => (layout = matterLayout(width, height, centered)),
    draw(context, frame) {
      if (frame) last = frame
      if (last) drawPointCloud(context, shown(last), particles, last.yaw, PITCH, layout, last.colours)
    },
  }
}
