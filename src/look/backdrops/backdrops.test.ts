import { describe, expect, it } from 'vitest'
import { skyInks } from '@/look/backdrops/skyInks'
import { createSky, type SkyId, type SkyView } from '@/look/backdrops/skyPictures'

/** Remembers what is drawn; gradients and states do nothing. */
function fakeContext() {
  const calls: { name: string; values: unknown[] }[] = []
  const nothing = { addColorStop() {} }
  const context = new Proxy({} as Record<string, unknown>, {
    get: (set, name: string) =>
      set[name] ??
      ((...values: unknown[]) => {
        calls.push({ name, values })
        return nothing
      }),
  })
  const drawn = (name: string) => calls.filter((call) => call.name === name).map(({ values }) => values as number[])
  return { context: context as unknown as CanvasRenderingContext2D, drawn }
}

const DESKTOP: SkyView = {
  width: 1000,
  height: 720,
  density: 1,
  mobile: false,
  light: false,
  workspace: true,
  planet: false,
}

function draw(id: SkyId, view: Partial<SkyView> = {}, seconds = 0) {
  const { context, drawn } = fakeContext()
  createSky(id, { ...DESKTOP, ...view })(context, { seconds, time: seconds }, skyInks('dark'))
  return drawn
}

describe('skies', () => {
  it('keeps the black hole calm on a very large screen', () => {
    const discs = draw('blackhole', { width: 7680, height: 4320 })('arc')
    const hole = 0.07 * 4320
    const particles = discs.map((disc) => disc[2]!).filter((radius) => Math.abs(radius - hole) > 1)
    expect(Math.max(...particles)).toBeLessThan(6)
    expect(Math.min(...particles)).toBeGreaterThan(0)
  })

  it.each([
    ['a phone', { width: 390 }, 21],
    ['little motion', { light: true }, 21],
    ['a desktop', {}, 42],
  ])('draws as much of the supernova as suits %s', (_, view, filaments) =>
    expect(draw('supernova', view)('quadraticCurveTo')).toHaveLength(filaments),
  )

  it('shows stars alone for a scene that it does not know', () => {
    expect(draw('nowhere' as SkyId, { width: 100, height: 100 })('arc')).toHaveLength(1)
  })

  it('flies on after stars have left the picture', () => {
    const sky = createSky('glitter', DESKTOP)
    const drawNext = () => {
      const { context, drawn } = fakeContext()
      sky(context, { seconds: 0.05, time: 0 }, skyInks('dark'))
      return drawn('fillRect')
    }
    for (let frame = 0; frame < 400; frame++) drawNext()
    expect(drawNext().length).toBeGreaterThan(20)
  })
})
