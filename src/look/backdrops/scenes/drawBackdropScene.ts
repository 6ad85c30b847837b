import { drawProbeCraft, drawTelescopeCraft } from '@/look/backdrops/scenes/crafts'
import { drawEarthOrbitScene } from '@/look/backdrops/scenes/earthOrbit'
import { drawSaturnScene } from '@/look/backdrops/scenes/saturn'
import type { SceneView } from '@/look/backdrops/scenes/scene'
import { drawSolarScene } from '@/look/backdrops/scenes/solar'
import { drawSupernovaScene } from '@/look/backdrops/scenes/supernova'
import type { Pen } from '@/look/canvas/shapes'

const SCENES = {
  tremzor: (context, view) => drawEarthOrbitScene(context, view, drawProbeCraft),
  hubble: (context, view) => drawEarthOrbitScene(context, view, drawTelescopeCraft),
  saturn: drawSaturnScene,
  solar: drawSolarScene,
  supernova: drawSupernovaScene,
} satisfies Record<string, (context: Pen, view: SceneView) => void>

export type SceneId = keyof typeof SCENES

/** Draws a scene where it leaves room for what people read: on wide canvases to the right. */
export function drawBackdropScene(
  context: Pen,
  id: SceneId,
  { width, height }: { width: number; height: number },
  { time, tint, light }: { time: number; tint: string; light: boolean },
): void {
  if (!(id in SCENES)) return
  const compact = width < 680
  const size = Math.min((compact ? 0.45 : 0.32) * width, 0.49 * height, 420)
  context.save()
  context.translate((compact ? 0.51 : 0.63) * width, (compact ? 0.52 : 0.57) * height)
  SCENES[id](context, { size, time, tint, sparse: light || compact })
  context.restore()
}
