import { expect, test } from 'vitest'
import { dotPicture } from '@/look/scenes/dotPicture'
import { drawServiceScene } from '@/look/scenes/drawServiceScene'
import { serviceSceneRadius, type ServiceSceneKind } from '@/look/scenes/renderPoints'
import { rotatePoint, type SceneFrame } from '@/look/scenes/scenePoints'
import { serviceScenePoints } from '@/look/scenes/serviceScenes'

/** A canvas that only notes the dots, and keeps the pixels that it is given. */
function frameOf(time: number, width = 114, height = 56, ratio = 1) {
  const dots: [x: number, y: number, radius: number][] = []
  const size = { width: width * ratio, height: height * ratio }
  const picture = { ...size, data: new Uint8ClampedArray(4 * size.width * size.height) }
  const nothing = () => {}
  const members: Record<string | symbol, unknown> = {
    arc: (x: number, y: number, radius: number) => dots.push([x, y, radius]),
    createRadialGradient: () => ({ addColorStop: nothing }),
    canvas: size,
    getTransform: () => ({ a: ratio }),
    createImageData: () => picture,
  }
  const context = new Proxy({} as SceneFrame['context'], {
    get: (_, member) => members[member] ?? nothing,
    set: () => true,
  })
  /** How opaque the pixels are, from 0 to 1, line by line. */
  const lines = () =>
    Array.from({ length: size.height }, (_, row) =>
      Array.from({ length: size.width }, (__, column) => picture.data[4 * (row * size.width + column) + 3]! / 255),
    )
  return { dots, lines, frame: { context, width, height, time, accent: '1,2,3', paper: '4,5,6', silver: '7,8,9' } }
}

test.each(Object.keys(serviceSceneRadius) as ServiceSceneKind[])('"%s" fits into its box and its points', (kind) => {
  for (const time of [0, 7.3, 400]) {
    const { frame, lines } = frameOf(time)
    const { points } = serviceScenePoints(frame, kind)
    expect(points.length).toBeGreaterThanOrEqual(528)
    expect(points.length).toBeLessThanOrEqual(648)
    drawServiceScene(frame, kind)
    const edge = [lines()[0], lines().at(-1), lines().map((line) => line[0]), lines().map((line) => line.at(-1))]
    expect(edge.flat().filter(Boolean)).toEqual([])
    expect(lines().flat().filter(Boolean).length).toBeGreaterThan(300)
  }
  const narrow = frameOf(0, 32, 56)
  drawServiceScene(narrow.frame, kind)
  expect(narrow.lines().flat().filter(Boolean)).toEqual([])
})

test.each([0.4, 0.8, 2])('a disc of radius %d is as bright as its area, wherever it lies', (radius) => {
  for (const [x, y] of [
    [8, 8],
    [8.5, 8.5],
    [8.2, 7.6],
  ] as const) {
    const { frame, lines } = frameOf(0, 16, 16, 1.5)
    dotPicture(frame.context).add(x, y, radius, [255, 255, 255], 0.5)
    const light = lines()
      .flat()
      .reduce((sum, pixel) => sum + pixel)
    expect(Math.abs(light / (0.5 * Math.PI * (1.5 * radius) ** 2) - 1)).toBeLessThan(0.2)
  }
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
