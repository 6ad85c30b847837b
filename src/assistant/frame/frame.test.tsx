import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AssistantFrame } from '@/assistant/frame/AssistantFrame'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { setRunningVoice, voiceStateStore } from '@/assistant/voice/voiceState'
import { loadRoomCalls } from '@/cabinmedia/meshDoor'
import { closePromptDialog, openPromptDialog } from '@/core/ask/prompt'
import { ASSISTANT_DEFAULTS } from '@/core/settings/assistantSettings'
import { useSettings } from '@/core/settings/settingsStore'
import { patchDeskState, resetDeskState } from '@/link/desk/deskState'
import { button, mount } from '@/look/testing/mount'

const rooms = vi.hoisted(() => ({ currentRoom: null as string | null, tell: () => {} }))
vi.mock('@/cabinmedia/voice/roomCallManager', () => ({
  roomCallManager: Object.assign(rooms, { on: (listener: () => void) => (rooms.tell = listener) }),
}))

const tell: { open?: () => void; enabled?: (on: boolean) => void; pause?: () => void } = {}
const treDesktopSet = vi.fn((_companion: object) => Promise.reject(new Error('no companion')))
const gone = vi.fn()

function listen(): void {
  act(() => voiceStateStore.setState({ phase: 'waiting', mode: 'wake', note: '' }))
  setRunningVoice({ end: gone })
}
const settings = () => useSettings.getState().tre

let unmount: () => void
beforeEach(() => {
  window.tremzorchat = {
    platform: 'win32',
    treDesktopSet,
    onTreDesktopOpen: (listener) => ((tell.open = listener), () => delete tell.open),
    onTreDesktopEnabled: (listener) => ((tell.enabled = listener), () => delete tell.enabled),
    onTreVoicePause: (listener) => ((tell.pause = listener), () => delete tell.pause),
  }
  unmount = mount(<AssistantFrame />)
})
afterEach(() => {
  unmount()
  expect(tell).toEqual({})
  closePromptDialog()
  resetDeskState()
  assistantPanelStore.getState().hide()
  useSettings.getState().patch({ tre: ASSISTANT_DEFAULTS, motion: 'full' })
  delete window.tremzorchat
  vi.clearAllMocks()
})

test('the companion on the desktop follows the settings, and leads here', () => {
  expect(treDesktopSet).toHaveBeenLastCalledWith(
    expect.objectContaining({ enabled: false, corner: 'right', reducedMotion: false, busy: false }),
  )
  act(() => tell.enabled!(true))
  expect(settings().desktopEnabled).toBe(true)
  act(() => useSettings.getState().patch({ motion: 'light' }))
  act(() => openPromptDialog({ title: 'Имя', onSubmit() {} }))
  expect(treDesktopSet).toHaveBeenLastCalledWith(
    expect.objectContaining({ enabled: true, reducedMotion: true, busy: true }),
  )
  act(() => tell.open!())
  expect(assistantPanelStore.getState().open).toBe(false)
  act(closePromptDialog)
  act(() => tell.open!())
  expect(assistantPanelStore.getState()).toMatchObject({ open: true, tab: 'ask' })
})

test.each<[why: string, happens: () => void]>([
  ['the user is asked for a text', () => openPromptDialog({ title: 'Имя', onSubmit() {} })],
  ['somebody hears the user in Link', () => patchDeskState({ micOn: true })],
  ['the page goes', () => window.dispatchEvent(new Event('pagehide'))],
  ['the user presses its mark', () => button('Микрофон ТРЕ')!.click()],
])('the microphone closes when %s', (_why, happens) => {
  listen()
  act(happens)
  expect(gone).toHaveBeenCalledOnce()
  expect(voiceStateStore.getState().phase).toBe('off')
  expect(button('Микрофон ТРЕ')).toBeUndefined()
})

test('an open panel needs no mark of the microphone', () => {
  listen()
  act(() => assistantPanelStore.getState().show())
  expect(button('Микрофон ТРЕ')).toBeUndefined()
})

test("a group's call counts from its first step on", async () => {
  await loadRoomCalls()
  listen()
  rooms.currentRoom = 'family@groups.kavinta.test'
  act(() => rooms.tell())
  expect(voiceStateStore.getState().phase).toBe('off')
  expect(treDesktopSet).toHaveBeenLastCalledWith(expect.objectContaining({ busy: true }))
  rooms.currentRoom = null
})
