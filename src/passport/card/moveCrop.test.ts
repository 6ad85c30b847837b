import { expect, test } from 'vitest'
import { cropSquare } from '@/look/avatars/photoCrop'
import { dragCrop, stepCrop } from '@/passport/card/moveCrop'

const photo = { width: 900, height: 600 }
const middle = { zoom: 1, x: 0, y: 0 }

test('the picture follows the pointer, as far as it reaches', () => {
  const place = (crop: typeof middle) => cropSquare(photo.width, photo.height, crop)
  const dragged = (zoom: number, dx: number, dy: number) => {
    const start = { ...middle, zoom }
    const [from, to] = [place(start), place(dragCrop(start, photo, 300, dx, dy))]
    // In pixels of the frame, which is 300 wide.
    return [from.sx - to.sx, from.sy - to.sy].map((moved) => (moved / from.size) * 300)
  }
  expect(dragged(1, 40, 90)).toEqual([expect.closeTo(40), 0]) // no room above or below
  expect(dragged(2, -40, 90)).toEqual([expect.closeTo(-40), expect.closeTo(90)])
  expect(dragged(1, 500, 0)).toEqual([75, 0])
})

test('arrows move the picture, and stop at its edge', () => {
  let crop = { ...middle, zoom: 2 }
  for (let press = 0; press < 6; press++) crop = stepCrop(crop, 'ArrowRight', true)!
  expect(crop).toEqual({ zoom: 2, x: -1, y: 0 })
  expect(stepCrop(crop, 'Enter', false)).toBeUndefined()
})
