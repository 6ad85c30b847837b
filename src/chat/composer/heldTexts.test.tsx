import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { noteTriedFile, useHeldQuestion } from '@/chat/composer/heldTexts'
import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { useSession } from '@/core/session/sessionStore'
import { closedDevicesOf } from '@/crypto/manager/unconfirmedDevices'
import { Dialog } from '@/look/dialogs/Dialog'
import { handleBackNavigation } from '@/core/window/backNavigation'
import { mount, press, send } from '@/look/testing/mount'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { encryption } from '@/xmpp/ports'

vi.mock('@/crypto/manager/unconfirmedDevices', () => ({ closedDevicesOf: vi.fn(() => []) }))

const [anna, boris] = ['anna@kavinta.test', 'boris@kavinta.test']
const PAUSE_MS = 1500

function Chat() {
  useHeldQuestion(boris, openOmemoDevices)
  const isAsked = useChatScreen(({ devicesRequest }) => devicesRequest !== null)
  if (!isAsked) return null
  return (
    <Dialog title="Подтвердите" onClose={() => patchChatScreen({ devicesRequest: null })}>
      {null}
    </Dialog>
  )
}

let leave = () => {}
const come = () => (leave = mount(<Chat />))
const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms))
const isAsked = () => document.querySelector('[role="dialog"]') !== null
/** A text is kept: it waits from the start of the page on. */
const waits = (...ids: string[]) =>
  act(() => {
    for (const [ts, id] of ids.entries())
      useSession
        .getState()
        .addMessage({ id, from: anna, to: boris, body: id, ts, mine: true, mediaKind: 'text', encrypted: false })
    useTextOutbox.setState({
      phase: Object.fromEntries(ids.map((id) => [id, 'trust'])),
      trustPending: Object.fromEntries(ids.map((id) => [id, boris])),
    })
  })
function pressBeside(): void {
  const around = document.querySelector('[role="dialog"]')!
  send(around, new PointerEvent('pointerdown', { bubbles: true }))
  send(around, new MouseEvent('click', { bubbles: true, detail: 1 }))
}

const stepBack = () => act(() => void handleBackNavigation())

beforeEach(() => {
  vi.useFakeTimers()
  encryption.canEncrypt.connect(() => true)
  useSession.getState().setOnline(anna)
  useSession.getState().setContacts([{ jid: boris, name: 'Боря' }])
  useSession.getState().setActive(boris)
  waits('m1')
  press('Shift') // the last thing that he touched
})
afterEach(() => {
  leave()
  vi.useRealTimers()
})

test('whoever comes to a chat is asked about what waits there, and once he put it off not before he comes anew', () => {
  come()
  pass(PAUSE_MS)
  expect(isAsked()).toBe(true)
  pass(PAUSE_MS)
  press('Escape')
  act(() => useTextOutbox.setState({ phase: { m1: 'inflight' }, trustPending: {} }))
  waits('m1') // it was tried once more
  pass(20 * PAUSE_MS)
  expect(isAsked()).toBe(false)
  waits('m1', 'm2')
  pass(PAUSE_MS)
  expect(isAsked()).toBe(true)
  press('Escape')
  leave()
  come()
  pass(PAUSE_MS)
  expect(isAsked()).toBe(true)
  press('Escape')
})

test('whoever sends a photo that a friend’s new phone can’t open is asked once about that phone', () => {
  waits()
  vi.mocked(closedDevicesOf).mockReturnValue([7])
  onTestFinished(() => void vi.mocked(closedDevicesOf).mockReturnValue([]))
  come()
  act(() => noteTriedFile({ messageId: 'photo1', to: boris }))
  pass(PAUSE_MS)
  expect(isAsked()).toBe(true)
  act(() => noteTriedFile({ messageId: 'photo2', to: boris }))
  pass(PAUSE_MS)
  press('Escape')
  pass(20 * PAUSE_MS)
  expect(isAsked()).toBe(false)
})

test.each([
  ['a press closes as it comes up', pressBeside, 300, true],
  ['a press closes once it could be read', pressBeside, 1200, false],
  ['a step back closes as it comes up', stepBack, 300, true],
])('a question that %s is asked again', (_when, close, after, again) => {
  come()
  pass(PAUSE_MS)
  pass(after)
  close()
  expect(isAsked()).toBe(false)
  pass(PAUSE_MS + 100)
  expect(isAsked()).toBe(again)
  if (again) press('Escape')
})
