import type { CallScene } from '@/callui/stage/callScene'
import { isLoose, placeParticles, type SaturnRole, saturnRole } from '@/callui/stage/sceneTargets'
import type { ParticleBuffer } from '@/look/canvas/particles'
import { hashRandom } from '@/look/canvas/random'

/** How fast particles reach their place and levels the voice, per second. */
const APPROACH = 3.2
const LEVEL_RATE = 8

/** Made once for each number of particles; a frame allocates nothing. */
export interface CallStageState {
  readonly n: number
  readonly current: ParticleBuffer
  readonly targets: ParticleBuffer
  readonly roles: readonly SaturnRole[]
  readonly loose: readonly boolean[]
  /** Where on the rope a particle hangs, 0 to 1. */
  readonly phases: Float32Array
  readonly sparks: Float32Array
  scene: CallScene
  /** Seconds that the picture has moved, and when its scene began. */
  time: number
  since: number
  /** The smoothed voices, 0 to 1. */
  level: number
  myLevel: number
  peerLabel: string
}

/** A light motion draws fewer. */
export function stageParticleCount(small: boolean, motionScale: number): number {
  const full = small ? 160 : 420
  return motionScale > 0 && motionScale < 1 ? Math.round(0.6 * full) : full
}

export function newCallStage(n: number, scene: CallScene): CallStageState {
  const indices = Array.from({ length: n }, (_, i) => i)
  const targets = new Float32Array(3 * n)
  placeParticles(scene, targets)
  return {
    n,
    targets,
    current: targets.slice(),
    roles: indices.map(saturnRole),
    loose: indices.map(isLoose),
    phases: Float32Array.from(indices, (i) => hashRandom(i, 1)),
    sparks: Float32Array.from(indices, (i) => hashRandom(i, 11)),
    scene,
    time: 0,
    since: 0,
    level: 0,
    myLevel: 0,
    peerLabel: '',
  }
}

/** The particles glide from where they are; where nothing moves, they are there at once. */
export function changeScene(stage: CallStageState, scene: CallScene, still: boolean): void {
  if (scene !== stage.scene) {
    stage.scene = scene
    stage.since = stage.time
    placeParticles(scene, stage.targets)
  }
  if (still) stage.current.set(stage.targets)
}

const within01 = (value: number) => Math.min(1, Math.max(0, value))

/** @param level of the peer's voice, 0 to 1 */
export function stepCallStage(stage: CallStageState, seconds: number, pace: number, level: number, mine: number): void {
  const { current, targets } = stage
  const nearer = 1 - Math.exp(-APPROACH * seconds)
  for (let i = 0; i < current.length; i++) current[i]! += (targets[i]! - current[i]!) * nearer
  const follow = Math.min(1, LEVEL_RATE * seconds)
  stage.time += seconds * pace
  stage.level += (within01(level) - stage.level) * follow
  stage.myLevel += (within01(mine) - stage.myLevel) * follow
}
