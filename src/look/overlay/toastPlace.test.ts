import { expect, it } from 'vitest'
import { freeToastTop } from './toastPlace'

const WINDOW = { top: 0, bottom: 800 }
const at = (top: number, bottom: number, left = 0, right = 390) => ({ left, right, top, bottom })

it.each([
  ['nothing is in the way', at(600, 650), [], 600],
  ['a low dialog: above it', at(700, 750), [at(400, 800)], 342],
  ['a dialog in the middle: below it', at(600, 650), [at(200, 640)], 648],
  ['a dialog under a request', at(64, 114), [at(14, 200), at(300, 600)], 208],
  ['a panel beside them', at(64, 114, 900, 1264), [at(0, 800, 0, 800)], 64],
  ['a dialog that fills the window', at(600, 650), [at(0, 800)], undefined],
  ['no room above and below', at(600, 650), [at(40, 760)], undefined],
])('toasts cover no buttons: %s', (_name, toasts, taken, expected) => {
  expect(freeToastTop(toasts, taken, WINDOW)).toBe(expected)
})
