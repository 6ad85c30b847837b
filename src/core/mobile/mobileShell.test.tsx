import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { applyScreenInsets, getInsets, initScreenInsets } from '@/core/mobile/insets'
import { applyInstallerPrefs } from '@/core/mobile/installerPrefs'
import { getKeyboardHeight, initKeyboardHandling } from '@/core/mobile/keyboard'
import { createSwipeDetector } from '@/core/mobile/swipe'
import { SETTINGS_DEFAULTS } from '@/core/settings/defaults'
import { useSettings } from '@/core/settings/settingsStore'

beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  delete window.tremzorchat
  useSettings.setState(SETTINGS_DEFAULTS)
})

const style = (name: string) => document.documentElement.style.getPropertyValue(name)

test('the keyboard is marked at once and makes room when it has settled', () => {
  const visual = Object.assign(new EventTarget(), { height: window.innerHeight, offsetTop: 0, scale: 1 })
  vi.stubGlobal('visualViewport', visual)
  initKeyboardHandling()
  const field = document.body.appendChild(document.createElement('textarea'))
  field.focus()
  for (const gap of [100, 300]) {
    visual.height = window.innerHeight - gap
    visual.dispatchEvent(new Event('resize'))
  }
  expect(document.body.className).toBe('kb-open')
  expect(style('--ime-height')).toBe('0px')
  vi.advanceTimersByTime(60)
  expect(style('--ime-height')).toBe('300px')
  expect(getKeyboardHeight()).toBe(300)

  const pressed = document.body.appendChild(document.createElement('button'))
  pressed.focus()
  expect(document.body.className).toBe('kb-open') // until the press has counted: a bar would come under the finger
  vi.advanceTimersByTime(0)
  expect(document.body.className).toBe('')

  pressed.remove()
  field.remove()
  visual.height = window.innerHeight
  visual.dispatchEvent(new Event('resize'))
  expect(document.body.className).toBe('')
  expect(style('--app-h')).toBe(`${window.innerHeight}px`)
})

test('a passing empty report keeps the insets', () => {
  applyScreenInsets({ top: 24, bottom: 48 })
  applyScreenInsets({ top: 0, bottom: 0 })
  expect(getInsets()).toMatchObject({ top: 24, bottom: 48 })
  applyScreenInsets({ top: 'x', bottom: 30 })
  expect([style('--sys-top'), style('--sys-bottom')]).toEqual(['0px', '30px'])
})

test('where the web view tells no insets, the app does, also after a turn', async () => {
  let bars = { top: 31, bottom: 49, left: 0, right: 0 }
  window.tremzorNative = {
    platform: 'android',
    plugins: { KeepAlive: { screenInsets: () => Promise.resolve(bars) } },
  }
  initScreenInsets()
  await vi.advanceTimersByTimeAsync(0)
  expect([style('--sys-top'), style('--sys-bottom')]).toEqual(['31px', '49px'])
  bars = { top: 31, bottom: 0, left: 0, right: 49 }
  window.dispatchEvent(new Event('resize'))
  await vi.advanceTimersByTimeAsync(0)
  expect([style('--sys-bottom'), style('--sys-right')]).toEqual(['0px', '49px'])
  delete window.tremzorNative
})

test.each([
  [70, 30, 'right'],
  [-70, 30, 'left'],
  [70, 50, undefined],
  [55, 0, undefined],
])('moving by %i, %i swipes %s, once', (dx, dy, direction) => {
  const onSwipe = vi.fn()
  const { onTouchStart, onTouchMove } = createSwipeDetector({ onSwipe })
  const at = (clientX: number, clientY: number) => ({ touches: [{ clientX, clientY }] })
  onTouchStart(at(100, 100))
  onTouchMove(at(100 + dx, 100 + dy))
  onTouchMove(at(100 + dx, 100 + dy))
  expect(onSwipe.mock.calls).toEqual(direction ? [[direction]] : [])
})

test("the installer's choices become settings", async () => {
  const setCloseToTray = vi.fn(() => Promise.resolve({ ok: true, closeToTray: false }))
  const install = (prefs: Record<string, unknown>) => {
    window.tremzorchat = { takeInstallerPrefs: () => Promise.resolve(prefs), setCloseToTray }
    return applyInstallerPrefs()
  }
  await install({ look: 'metal', motion: 'light', closeToTray: false, agreement: 'v2' })
  expect(useSettings.getState()).toMatchObject({ look: { selected: 'metal' }, motion: 'light', closeToTray: false })
  expect(setCloseToTray).toHaveBeenCalledWith(false)
  expect(localStorage.getItem('tremzor.agreement')).toBe('v2')
  await install({ look: 'neptune', motion: 'none' })
  expect(useSettings.getState()).toMatchObject({ look: { selected: 'metal' }, motion: 'light' })
  await install({ look: 'pastel' })
  expect(useSettings.getState().look.selected).toBe('gold')
})
