import type { CallScene } from '@/callui/stage/callScene'
import type { CallStageState } from '@/callui/stage/callStageState'
import { drawStageSatellites } from '@/callui/stage/satellites'
import { bridgeSag, SATELLITE_OFFSET } from '@/callui/stage/sceneTargets'
import type { Pen } from '@/look/canvas/shapes'
import type { ThemeSnapshot } from '@/look/canvas/themeSnapshot'

/** How each scene leans, and how it turns about its upright axis; angles in radians, times in seconds. */
const POSES: Record<CallScene, { tilt: number; turn: (time: number) => number }> = {
  tether: { tilt: 0.12, turn: (time) => 0.22 * Math.sin(0.4 * time) },
  winding: { tilt: 0.35, turn: (time) => 1.1 * time },
  saturn: { tilt: 0.1, turn: (time) => 0.12 * Math.sin(0.25 * time) },
  nebula: { tilt: 0.3, turn: (time) => 0.12 * time },
  ripple: { tilt: 0.85, turn: (time) => 0.2 * time },
  erosion: { tilt: 0.3, turn: (time) => 0.18 * time },
  dust: { tilt: 0.6, turn: (time) => 0.05 * time },
}
const CAMERA = 3.5

export interface Projection {
  x: number
  y: number
  /** Nearer things are larger. */
  scale: number
  /** 0 at the back, 1 in front. */
  nearness: number
}

/** What one particle looks like now; one record serves all of them. */
interface Look {
  x: number
  y: number
  z: number
  alpha: number
  colour: 'goldLight' | 'warn' | 'paper' | undefined
}
const look: Look = { x: 0, y: 0, z: 0, alpha: 1, colour: undefined }

function moveSaturn(stage: CallStageState, i: number): void {
  const { time, level, myLevel } = stage
  const role = stage.roles[i]!
  if (role === 'star') {
    look.alpha = 0.25 + 0.2 * Math.sin(1.3 * time + i)
    look.colour = 'paper'
  } else if (role === 'link') {
    // The bridge flows from whoever speaks louder.
    const loud = Math.max(myLevel, level)
    const direction = myLevel > level + 0.04 ? 1 : level > myLevel + 0.04 ? -1 : 0
    const along = (look.x + SATELLITE_OFFSET) / (2 * SATELLITE_OFFSET) + direction * time * (0.2 + 0.9 * loud)
    const x = SATELLITE_OFFSET * (2 * (along - Math.floor(along)) - 1)
    look.y += bridgeSag(look.x) - bridgeSag(x)
    look.x = x
    look.alpha = 0.16 + 0.84 * Math.min(1, 1.4 * loud)
    if (loud > 0.25 && stage.sparks[i]! < loud) look.colour = 'goldLight'
  } else {
    const loud = role === 'me' ? myLevel : level
    const centre = role === 'me' ? -SATELLITE_OFFSET : SATELLITE_OFFSET
    const angle = time * (0.5 + 1.6 * loud) * (role === 'me' ? 1 : -1)
    const [cos, sin, grown] = [Math.cos(angle), Math.sin(angle), 1 + 0.45 * loud]
    const [x, z] = [(look.x - centre) * grown, look.z * grown]
    look.x = centre + x * cos - z * sin
    look.z = x * sin + z * cos
    look.alpha = 0.45 + 0.55 * Math.min(1, 1.5 * loud)
    if (loud > 0.2) look.colour = 'goldLight'
  }
}

function moveParticle(stage: CallStageState, i: number, pulse: number): void {
  const { scene, time, since } = stage
  if (scene === 'saturn') moveSaturn(stage, i)
  else if (scene === 'ripple') look.y += 0.08 * Math.sin(7 * Math.hypot(look.x, look.z) - 4 * time)
  else if (scene === 'tether') {
    const bright = Math.abs(stage.phases[i]! - pulse) < 0.06
    look.alpha = bright ? 1 : 0.55
    if (bright) look.colour = 'goldLight'
  } else if (scene === 'nebula' && stage.loose[i]) {
    look.alpha = 0.22
    look.colour = 'warn'
    look.x *= 1 + 0.08 * Math.sin(0.7 * time + i)
  } else if (scene === 'erosion') {
    const passed = time - since
    if (stage.loose[i]) {
      const away = 1 + 0.25 * Math.min(passed, 4)
      look.x *= away
      look.y *= away
      look.z *= away
      look.alpha = Math.max(0, 1 - passed / 2.4)
    } else look.alpha = Math.max(0.35, 1 - passed / 4)
  } else if (scene === 'dust') {
    look.x += 0.02 * Math.sin(0.3 * time + i)
    look.alpha = 0.45
    look.colour = 'paper'
  }
}

/** Draws one frame on an empty canvas. */
export function drawCallStage(
  pen: Pen,
  width: number,
  height: number,
  stage: CallStageState,
  { palette }: ThemeSnapshot,
): void {
  const { current, scene, time } = stage
  const shorter = Math.min(width, height)
  const radius = 0.36 * shorter
  const dot = shorter < 200 ? 1.3 : 1.9
  const turn = POSES[scene].turn(time)
  const { tilt } = POSES[scene]
  const [cosTurn, sinTurn, cosTilt, sinTilt] = [Math.cos(turn), Math.sin(turn), Math.cos(tilt), Math.sin(tilt)]
  const pulse = (0.45 * time) % 1
  const place: Projection = { x: 0, y: 0, scale: 1, nearness: 0 }
  const project = (x: number, y: number, z: number) => {
    const inward = x * sinTurn + z * cosTurn
    const depth = y * sinTilt + inward * cosTilt
    place.scale = CAMERA / (CAMERA - depth)
    place.nearness = Math.min(1, Math.max(0, (depth + 1.1) / 2.2))
    place.x = width / 2 + (x * cosTurn - z * sinTurn) * radius * place.scale
    place.y = height / 2 - (y * cosTilt - inward * sinTilt) * radius * place.scale
    return place
  }

  let filled = ''
  for (let i = 0; i < stage.n; i++) {
    look.x = current[3 * i]!
    look.y = current[3 * i + 1]!
    look.z = current[3 * i + 2]!
    look.alpha = 1
    look.colour = undefined
    moveParticle(stage, i, pulse)
    const { x, y, scale, nearness } = project(look.x, look.y, look.z)
    const alpha = look.alpha * (0.12 + 0.88 * nearness ** 1.4)
    if (alpha <= 0.01) continue
    const colour = palette[look.colour ?? (nearness > 0.62 ? 'goldLight' : 'gold')].css
    if (colour !== filled) pen.fillStyle = filled = colour
    pen.globalAlpha = alpha
    const size = dot * (0.55 + 1.1 * nearness) * scale
    pen.fillRect(x - size / 2, y - size / 2, size, size)
  }
  pen.globalAlpha = 1
  if (scene === 'saturn') drawStageSatellites(pen, radius, stage, palette, project)
}
