/*
 * Takes back steps by calling the handler directly and by sending the events that the wiring
 * listens to. The wiring tests import the module afresh, because it wires once and keeps its
 * handlers and flags in module variables. Timers are fake, so a test decides when the pause after
 * an Android press ends.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NativeRuntime } from '@/core/platform/nativeRuntime'
import { minimizeCall } from '@/core/ports'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { addBackHandler, handleBackNavigation } from '@/core/window/backNavigation'

const cleanUp: (() => void)[] = []

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  // Emptying the list while walking it keeps an undo from running again after the next test.
  for (const undo of cleanUp.splice(0)) undo()
  delete window.tremzorNative
  delete window.tremzorchat
  useSession.getState().reset()
  useSettings.getState().setOpen(false)
  vi.useRealTimers()
})

test('each step closes one thing, from the top down', async () => {
  const steps: string[] = []
  // Acts like something open: it uses the first step that reaches it and lets later ones pass.
  const once = (name: string) => {
    let open = true
    return () => {
      if (open) steps.push(name)
      const used = open
      open = false
      return used
    }
  }
  const minimizeApp = vi.fn(() => Promise.resolve())
  window.tremzorNative = { platform: 'android', plugins: { App: { minimizeApp } } } satisfies NativeRuntime
  useSettings.getState().setOpen(true)
  useSession.getState().setActive('bob@a.test')
  cleanUp.push(
    addBackHandler(once('sheet')),
    addBackHandler(once('screen'), { priority: 'navigation' }),
    addBackHandler(() => {
      // Sits between the menu and the sheet. A handler that throws counts as one that didn't use
      // the step, so the second step still reaches the sheet.
      throw new Error('broken')
    }),
    addBackHandler(once('menu')),
    minimizeCall.connect(once('call')),
    useSettings.subscribe(({ open }) => {
      if (!open) steps.push('settings')
    }),
    useSession.subscribe(({ activeJid }) => {
      if (!activeJid) steps.push('chat')
    }),
  )
  // Six steps close six things; the seventh finds nothing open and minimizes the app.
  for (let step = 0; step < 7; step++) {
    expect(minimizeApp).not.toHaveBeenCalled()
    await handleBackNavigation()
  }
  expect(steps).toEqual(['menu', 'sheet', 'settings', 'call', 'screen', 'chat'])
  expect(minimizeApp).toHaveBeenCalledOnce()
})

test('one press that Android reports twice is one step', async () => {
  vi.resetModules()
  const { addBackHandler: add, wireBackNavigation } = await import('@/core/window/backNavigation')
  let press = () => {}
  const addListener = (_event: string, listener: () => void) => void (press = listener)
  window.tremzorNative = { platform: 'android', plugins: { App: { addListener } } } satisfies NativeRuntime
  wireBackNavigation()
  const handler = vi.fn(() => true)
  add(handler)
  const event = new Event('tremzorback', { cancelable: true })
  window.dispatchEvent(event)
  press()
  expect(event.defaultPrevented).toBe(true)
  expect(handler).toHaveBeenCalledOnce()
  // The lock is released by a timer that is set only after an await, so the promises have to run
  // before the timer can.
  await vi.runAllTimersAsync()
  press()
  expect(handler).toHaveBeenCalledTimes(2)
})

test('two quick presses in a browser are two steps, and neither leaves the page', async () => {
  vi.resetModules()
  vi.doMock('@/core/platform/detect', () => ({ detectPlatform: () => 'web' }))
  cleanUp.push(() => vi.doUnmock('@/core/platform/detect'))
  const { addBackHandler: add, wireBackNavigation } = await import('@/core/window/backNavigation')
  wireBackNavigation()
  const handler = vi.fn(() => true)
  add(handler)
  // Spied on only now, because adding the overlay handler has already pushed an entry of its own.
  const pushed = vi.spyOn(history, 'pushState')
  for (let press = 1; press <= 2; press++) {
    window.dispatchEvent(new PopStateEvent('popstate'))
    // The new entry is pushed after an await, so the pending promises get their turn here.
    await Promise.resolve() // no timer ran meanwhile
    await Promise.resolve()
    expect(handler).toHaveBeenCalledTimes(press)
    expect(pushed).toHaveBeenCalledTimes(press)
  }
})
