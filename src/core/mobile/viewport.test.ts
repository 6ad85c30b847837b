import { expect, test } from 'vitest'
import { computeViewport, readAndroidViewport } from '@/core/mobile/viewport'

const page = { width: 390, height: 844, editing: true }
const visual = (height: number, scale = 1, offsetTop = 0) => ({ height, scale, offsetTop })
const android = { width: 391, height: 844, visibleHeight: 500, imeHeight: 343.6, imeVisible: true }
const closed = { top: 0, keyboardOpen: false, keyboardHeight: 0 }
const whole = { height: 844, ...closed }

test.each([
  [
    'keyboard over the page',
    { ...page, visual: visual(544) },
    { ...whole, height: 544, keyboardOpen: true, keyboardHeight: 300 },
  ],
  ['a browser bar', { ...page, visual: visual(784) }, { ...whole, height: 784 }],
  ['nothing to write in', { ...page, editing: false, visual: visual(544) }, { ...whole, height: 544 }],
  ['zoomed', { ...page, visual: visual(500, 1.5) }, undefined],
  ['no visual viewport', page, whole],
  [
    'app reports the keyboard',
    { ...page, visual: visual(844), android },
    { height: 500, top: 0, keyboardOpen: true, keyboardHeight: 344 },
  ],
  ['app reports it gone', { ...page, android: { ...android, imeVisible: false } }, whole],
  ['report from before a turn', { ...page, android: { ...android, width: 844 } }, whole],
])('%s', (_what, state, viewport) => {
  expect(computeViewport(state)).toEqual(viewport)
})

test('a report counts only when it is whole', () => {
  expect(readAndroidViewport(JSON.stringify(android))).toEqual(android)
  for (const broken of ['{', null, { ...android, imeVisible: 1 }, { ...android, height: undefined }])
    expect(readAndroidViewport(broken)).toBeUndefined()
})
