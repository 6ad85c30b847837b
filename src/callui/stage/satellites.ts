import type { CallStageState } from '@/callui/stage/callStageState'
import type { Projection } from '@/callui/stage/drawCallStage'
import { SATELLITE_OFFSET } from '@/callui/stage/sceneTargets'
import { addSegment, type Pen } from '@/look/canvas/shapes'
import type { ThemeSnapshot } from '@/look/canvas/themeSnapshot'

type Palette = ThemeSnapshot['palette']

/** Smaller ones have no room for names. */
const NAMED_FROM = 12

/** Waves go out from whoever speaks, toward the other one. */
function drawWaves(pen: Pen, time: number, unit: number, loud: number, middle: number, { goldLight }: Palette): void {
  pen.strokeStyle = goldLight.css
  pen.lineWidth = 1.6
  for (let wave = 0; wave < 3; wave++) {
    const progress = (1.4 * time + wave / 3) % 1
    pen.globalAlpha = 0.9 * (1 - progress) * loud
    pen.beginPath()
    pen.arc(0, 0, unit * (0.9 + 2.8 * progress), middle - 0.55, middle + 0.55)
    pen.stroke()
  }
}

/** @param facing 1 to the right, -1 to the left */
function drawFigure(pen: Pen, unit: number, loud: number, facing: number, palette: Palette): void {
  const { gold, goldLight, black } = palette
  pen.strokeStyle = (loud > 0.15 ? goldLight : gold).css
  pen.lineWidth = 1.4
  pen.globalAlpha = 0.95
  pen.shadowColor = `rgba(${goldLight.rgb.join()}, 0.85)`
  pen.shadowBlur = 6 + 22 * loud
  for (const left of [-1.25 * unit, 0.45 * unit]) {
    pen.fillStyle = black.css
    pen.fillRect(left, -0.28 * unit, 0.8 * unit, 0.56 * unit)
    pen.strokeRect(left, -0.28 * unit, 0.8 * unit, 0.56 * unit)
    pen.beginPath()
    addSegment(pen, left + 0.4 * unit, -0.28 * unit, left + 0.4 * unit, 0.28 * unit)
    pen.stroke()
  }
  pen.fillStyle = `rgba(${goldLight.rgb.join()}, ${0.25 + 0.65 * loud})`
  pen.fillRect(-0.38 * unit, -0.38 * unit, 0.76 * unit, 0.76 * unit)
  pen.strokeRect(-0.38 * unit, -0.38 * unit, 0.76 * unit, 0.76 * unit)
  pen.beginPath()
  addSegment(pen, 0, -0.38 * unit, 0.2 * unit * facing, -0.75 * unit)
  pen.stroke()
  pen.beginPath()
  const [from, to] = facing > 0 ? [-0.75, 0.25] : [0.75, 1.75]
  pen.arc(0.28 * unit * facing, -0.82 * unit, 0.2 * unit, from * Math.PI, to * Math.PI)
  pen.stroke()
}

/** The two who talk, each facing the other. */
export function drawStageSatellites(
  pen: Pen,
  radius: number,
  stage: CallStageState,
  palette: Palette,
  project: (x: number, y: number, z: number) => Projection,
): void {
  const unit = 0.3 * radius
  const people = [
    { side: -1, level: stage.myLevel, label: 'Вы' },
    { side: 1, level: stage.level, label: stage.peerLabel },
  ]
  for (const { side, level, label } of people) {
    const { x, y, scale } = project(SATELLITE_OFFSET * side, 0, 0)
    const loud = Math.min(1, 1.5 * level)
    pen.save()
    pen.translate(x, y)
    if (loud > 0.06) drawWaves(pen, stage.time, unit, loud, side < 0 ? 0 : Math.PI, palette)
    pen.scale(scale, scale)
    drawFigure(pen, unit, loud, -side, palette)
    pen.restore()
    if (unit < NAMED_FROM) continue
    pen.globalAlpha = 0.55 + 0.4 * loud
    pen.fillStyle = palette.paper.css
    pen.font = '12px sans-serif'
    pen.textAlign = 'center'
    pen.textBaseline = 'top'
    pen.fillText(label, x, y + 1.2 * unit * scale + 6)
    pen.globalAlpha = 1
  }
}
