import { ABSTRACT_SCENES, drawDust } from '@/look/scenes/abstractScenes'
import type { SceneFrame } from '@/look/scenes/scenePoints'
import { drawServiceParticles, isServiceScene } from '@/look/scenes/serviceScenes'

/** Draws the picture of that kind at one moment. */
export function drawServiceScene(frame: SceneFrame, kind: string): void {
  if (isServiceScene(kind)) return drawServiceParticles(frame, kind)
  drawDust(frame)
  if (Object.hasOwn(ABSTRACT_SCENES, kind)) ABSTRACT_SCENES[kind]!(frame)
}
