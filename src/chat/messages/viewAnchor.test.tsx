import { afterEach, expect, it, vi } from 'vitest'
import { createViewAnchor } from '@/chat/messages/viewAnchor'

const VIEW_PX = 200

afterEach(() => vi.restoreAllMocks())

/** A list of two rows, the upper one a photo, whose view can't go above its top. */
function openList() {
  const layout = { photo: 80, text: 400, top: 0 }
  const area = document.createElement('div')
  area.innerHTML = '<div><div class="msgs-block"><p data-msg-key="photo"></p><p data-msg-key="text"></p></div></div>'
  document.body.append(area)
  const content = area.querySelector('div')!
  const [photo, text] = area.querySelectorAll('p')
  const place = (element: Element, box: () => [top: number, height: number]) => {
    element.getBoundingClientRect = () => new DOMRect(0, box()[0] - layout.top, 100, box()[1])
  }
  for (const each of [content, content.firstElementChild!]) place(each, () => [0, layout.photo + layout.text])
  place(photo!, () => [0, layout.photo])
  place(text!, () => [layout.photo, layout.text])
  area.getBoundingClientRect = () => new DOMRect(0, 0, 100, VIEW_PX)
  Object.defineProperties(area, {
    clientHeight: { value: VIEW_PX },
    scrollTop: {
      get: () => layout.top,
      set: (top: number) => {
        layout.top = Math.max(0, top)
      },
    },
  })
  return {
    anchor: createViewAnchor(area, content),
    layout,
    text: text!,
    textTop: () => text!.getBoundingClientRect().top,
  }
}

it('brings a text back to its place after the photo above it shrank at the very top, then grew', () => {
  const { anchor, layout, textTop } = openList()
  anchor.mark('middle')
  layout.photo = 75
  expect(anchor.restore()).toBe(0)
  layout.photo = 420
  expect(anchor.restore()).toBe(340)
  expect(textTop()).toBe(80)
})

it.each([
  ['has just slid there', 100, 40, 130, true],
  ['slid there long ago', 600, 40, 130, false],
  ['moved, but lay there before too', 100, 40, 200, false],
  ['stayed where it was', 100, 0, 170, false],
])('knows whether a press can mean what %s', (_what, pressedAfterMs, slidPx, y, hasCome) => {
  let now = 1000
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const { anchor, layout, text } = openList()
  layout.photo = 160
  anchor.mark('top')
  now += 5000
  layout.top += slidPx
  anchor.mark('top')
  expect(anchor.layThere(text, y, now + pressedAfterMs - 500) === false).toBe(hasCome)
})

it.each([
  ['another text comes', false, true],
  ['he sends one, which closes the quote too', true, false],
])('takes no press for what slid there as %s', (_what, isHis, hasCome) => {
  let now = 1000
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const { anchor, layout, text } = openList()
  layout.photo = 160
  anchor.mark('top')
  now += 5000
  if (isHis) anchor.foresee()
  for (const slidPx of [20, 20]) {
    layout.top += slidPx
    anchor.mark('top')
    now += 100
  }
  expect(anchor.layThere(text, 130, now - 400) === false).toBe(hasCome)
})
