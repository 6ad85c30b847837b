import { expect, test } from 'vitest'
import { drawServiceScene } from '@/look/scenes/drawServiceScene'
import { serviceSceneRadius, type ServiceSceneKind } from '@/look/scenes/renderPoints'
import { rotatePoint, type SceneFrame } from '@/look/scenes/scenePoints'
import { serviceScenePoints } from '@/look/scenes/serviceScenes'

/** A canvas that only notes the dots. */
function frameOf(time: number, width = 114, height = 56) {
  const dots: [x: number, y: number, radius: number][] = []
  const nothing = () => {}
  const context = new Proxy({} as SceneFrame['context'], {
    get: (_, member) => {
      if (member === 'arc') return (x: number, y: number, radius: number) => dots.push([x, y, radius])
      return member === 'createRadialGradient' ? () => ({ addColorStop: nothing }) : nothing
    },
    set: () => true,
  })
  return { dots, frame: { context, width, height, time, accent: '1,2,3', paper: '4,5,6', silver: '7,8,9' } }
}

test.each(Object.keys(serviceSceneRadius) as ServiceSceneKind[])('"%s" fits into its box and its points', (kind) => {
  for (const time of [0, 7.3, 400]) {
    const { frame, dots } = frameOf(time)
    const { points } = serviceScenePoints(frame, kind)
    expect(points.length).toBeGreaterThanOrEqual(528)
    expect(points.length).toBeLessThanOrEqual(648)
    drawServiceScene(frame, kind)
    const stray = dots.filter(([x, y, radius]) => x < radius || y < radius || x > 114 - radius || y > 56 - radius)
    expect(stray).toEqual([])
    expect(dots.length).toBeGreaterThan(500)
  }
  const narrow = frameOf(0, 32, 56)
  drawServiceScene(narrow.frame, kind)
  expect(narrow.dots).toEqual([])
})

test.each(['nodes', 'orbits', 'pulse', 'rings', 'waves', 'graph', 'ledger', 'grid'])(
  '"%s" is more than dust',
  (kind) => {
    const [picture, dust] = [frameOf(3, 640, 300), frameOf(3, 640, 300)]
    drawServiceScene(picture.frame, kind)
    drawServiceScene(dust.frame, 'constructor')
    expect(dust.dots.length).toBeLessThanOrEqual(22)
    expect(picture.dots.length).toBeGreaterThan(200)
    for (const dot of picture.dots) expect(dot.every(Number.isFinite)).toBe(true)
  },
)

test('a ring lies flat while it is turned, and shows as an ellipse once it is tilted', () => {
  const turned = rotatePoint({ x: 1, y: 0, z: 0 }, 0.7, 0)
  expect([turned.y, Math.hypot(turned.x, turned.z)]).toEqual([0, expect.closeTo(1)])
  const tilted = rotatePoint({ x: 0, y: 0, z: 1 }, 0, 0.5)
  expect(tilted.x).toBe(0)
  expect(Math.abs(tilted.y)).toBeCloseTo(Math.sin(0.5))
})
