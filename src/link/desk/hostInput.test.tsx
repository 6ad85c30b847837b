import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LinkInput, PlatformBridge } from '@/core/platform/bridgeTypes'
import { setLinkControl } from '@/link/desk/control'
import type { DeskLink } from '@/link/desk/deskLink'
import type { DeskMessage } from '@/link/desk/deskMessage'
import { getDeskState, patchDeskState } from '@/link/desk/deskState'
import { handleDeskMessage, mapPointerToMonitor } from '@/link/desk/takeDeskMessage'
import { stopDeskTransport } from '@/link/desk/transport'
import { openDesk } from '@/link/testing/openDesk'

/** What the shell was told, in order. */
let told: (LinkInput | string)[]
let copied: string
const linkArm = vi.fn<NonNullable<PlatformBridge['linkArm']>>()

beforeEach(() => {
  vi.useFakeTimers()
  told = []
  copied = 'before'
  linkArm.mockImplementation(async (on) => {
    told.push(`arm ${on}`)
    return on
  })
  window.tremzorchat = {
    platform: 'win32',
    linkArm,
    linkInput: (input) => told.push(input),
    clipboardReadText: () => copied,
    clipboardWriteText: (text) => {
      copied = text
      return true
    },
  }
})

afterEach(() => {
  stopDeskTransport()
  delete window.tremzorchat
  vi.useRealTimers()
})

const bounds = { x: -1024, y: 0, width: 1024, height: 768 }
function showMonitor(link: DeskLink): void {
  link.shown = { bounds, stream: {} as MediaStream }
  patchDeskState({ hasShown: true })
}

const presses: DeskMessage[] = [
  { t: 'ptr', x: 0.5, y: 0.5, b: 1 },
  { t: 'wheel', x: 0.5, y: 0.5, dx: 0, dy: 5 },
  { t: 'key', code: 'KeyA', down: true },
  { t: 'text', text: 'дом' },
]
const tells: DeskMessage[] = [
  { t: 'mons', items: [{ id: 'screen:9', name: 'Чужой' }] },
  { t: 'watching', id: 'screen:9' },
  { t: 'arm', on: true },
]
const beside: DeskMessage[] = [
  { t: 'clip', text: 'чужое' },
  { t: 'chat', text: 'привет' },
  { t: 'voice', on: true },
  { t: 'file', id: 'abc123', name: 'a.txt', size: 1 },
  { t: 'watch', id: 'screen:1' },
]

test('whoever may not, changes nothing, whatever his program sends', async () => {
  const deny = async (name: string, link: DeskLink, messages: DeskMessage[], armed = false) => {
    if (link.role === 'host') showMonitor(link)
    patchDeskState({ armed, peerArmed: false })
    const before = getDeskState()
    for (const message of messages) await handleDeskMessage(message, link)
    expect([name, told, getDeskState(), copied]).toEqual([name, [], before, 'before'])
  }
  await deny('control is off', openDesk('host').link, [...presses, beside[0]!])
  await deny('only the host tells', openDesk('host').link, tells)
  await deny('only the host tells, and files have none', openDesk('files').link, tells)
  await deny('a viewer is no host', openDesk('watch').link, [...presses, beside[0]!], true)
  await deny('the grant is for looking', openDesk('host', { mode: 'view' }).link, [...presses, ...beside], true)
  await deny('a grant is for one screen', openDesk('host', { mode: 'control' }).link, beside, true)
  await deny('also over there', openDesk('watch', { mode: 'view' }).link, [...beside, tells[2]!])
  await deny('the grant ran out', openDesk('host', { expiresAt: Date.now() - 1 }).link, presses, true)
  await deny('the grant was revoked', openDesk('host', { authorized: () => false }).link, presses, true)
})

test('input reaches the shown monitor, and nothing stays pressed when control ends', async () => {
  const { link, channel } = openDesk('host')
  expect(await setLinkControl(true)).toBe('Сначала выберите монитор')
  showMonitor(link)
  expect(await setLinkControl(true)).toBe(null)
  for (const message of presses) await handleDeskMessage(message, link)
  await handleDeskMessage({ t: 'ptr', x: 0, y: 0, b: 0 }, link)
  expect(told).toEqual([
    'arm true',
    { op: 'click', x: -512, y: 384, b: 1 },
    { op: 'wheel', x: -512, y: 384, dx: 0, dy: 5 },
    { op: 'key', vk: 65, down: true },
    { op: 'text', text: 'дом' },
    { op: 'move', x: -1024, y: 0, b: 0 },
  ])
  told = []
  expect(await setLinkControl(false)).toBe(null)
  expect(told).toEqual([{ op: 'click', x: -1024, y: 0, b: 2 }, { op: 'key', vk: 65, down: false }, 'arm false'])
  expect(channel.sent.filter(({ t }) => t === 'arm')).toEqual([
    { t: 'arm', on: true },
    { t: 'arm', on: false },
  ])
})

test('what was done while the line was broken isn’t done at its return, but everything is let go', async () => {
  const { link } = openDesk('host')
  showMonitor(link)
  await setLinkControl(true)
  await handleDeskMessage({ t: 'key', code: 'AltLeft', down: true }, link)
  link.lateUntil = Infinity
  told = []
  for (const message of presses) await handleDeskMessage(message, link)
  for (const code of ['AltLeft', 'KeyA']) await handleDeskMessage({ t: 'key', code, down: false }, link)
  await handleDeskMessage({ t: 'ptr', x: 0.5, y: 0.5, b: 4 }, link) // a menu would open
  expect(told).toEqual([{ op: 'key', vk: 164, down: false }])
  vi.advanceTimersByTime(500)
  await handleDeskMessage(presses[3]!, link)
  expect(told.at(-1)).toEqual({ op: 'text', text: 'дом' })
})

test.each([
  ['the session ends', () => stopDeskTransport()],
  ['the page is left', () => dispatchEvent(new Event('pagehide'))],
])('nothing stays pressed when %s, even after the grant', async (_name, end) => {
  let granted = true
  const { link } = openDesk('host', { sourceId: 'screen:1', displayId: '1', authorized: () => granted })
  showMonitor(link)
  await setLinkControl(true)
  await handleDeskMessage({ t: 'key', code: 'AltLeft', down: true }, link)
  granted = false
  told = []
  end()
  expect(told.slice(0, 2)).toEqual([{ op: 'key', vk: 164, down: false }, 'arm false'])
})

test('a shell that says yes after control was given up is told no, unless it was asked again', async () => {
  const { link } = openDesk('host')
  showMonitor(link)
  const answers: ((yes: boolean) => void)[] = []
  linkArm.mockImplementation((on) => {
    told.push(`arm ${on}`)
    return on ? new Promise((resolve) => answers.push(resolve)) : Promise.resolve(false)
  })
  const late = setLinkControl(true)
  await setLinkControl(false)
  told = []
  answers[0]!(true)
  expect(await late).toBe(null)
  expect([told, getDeskState().armed]).toEqual([['arm false'], false])

  const first = setLinkControl(true)
  const second = setLinkControl(true)
  told = []
  answers[1]!(true)
  answers[2]!(true)
  expect([await first, await second, told, getDeskState().armed]).toEqual([null, null, [], true])

  const silent = setLinkControl(true)
  await vi.advanceTimersByTimeAsync(5000)
  expect([await silent, getDeskState().armed]).toEqual(['Управление не включилось', false])
  told = []
  answers[3]!(true)
  await vi.advanceTimersByTimeAsync(0)
  expect(told).toEqual(['arm false'])
})

test('clipboards are in step only while control is on, and nothing comes back', async () => {
  const { link, channel } = openDesk('host')
  showMonitor(link)
  const clips = () => channel.sent.flatMap((message) => (message.t === 'clip' ? message.text : []))
  const copy = async (text: string) => {
    copied = text
    await vi.advanceTimersByTimeAsync(1000)
  }
  await copy('password')
  await setLinkControl(true)
  await vi.advanceTimersByTimeAsync(1000)
  await copy('я'.repeat(16_001))
  await copy('shared')
  await handleDeskMessage({ t: 'clip', text: 'theirs' }, link)
  expect([copied, getDeskState().clipNote]).toEqual(['theirs', 'Буфер обмена пришёл – можно вставлять'])
  await vi.advanceTimersByTimeAsync(2000)
  await setLinkControl(false)
  await copy('secret')
  await handleDeskMessage({ t: 'clip', text: 'unasked' }, link)
  expect([clips(), copied]).toEqual([['shared'], 'secret'])
})

test('what was copied before the session stays here, however slowly the clipboard takes another text', async () => {
  const { link, channel } = openDesk('host')
  showMonitor(link)
  await setLinkControl(true)
  await vi.advanceTimersByTimeAsync(1000)
  let answer = (_written: boolean) => {}
  window.tremzorchat!.clipboardWriteText = () => new Promise<boolean>((resolve) => (answer = resolve))
  const slow = handleDeskMessage({ t: 'clip', text: 'theirs' }, link)
  await vi.advanceTimersByTimeAsync(2000)
  copied = 'theirs'
  answer(true)
  await slow
  copied = 'ours'
  await vi.advanceTimersByTimeAsync(1000)
  const refused = handleDeskMessage({ t: 'clip', text: 'refused' }, link)
  answer(false)
  await refused
  await vi.advanceTimersByTimeAsync(2000)
  expect(channel.sent.filter(({ t }) => t === 'clip')).toEqual([{ t: 'clip', text: 'ours' }])
})

test('nor does it travel while another program holds the clipboard now and then, and the shell says nothing of it', async () => {
  const { link, channel } = openDesk('host')
  showMonitor(link)
  let isHeld = true
  const shell = window.tremzorchat!
  shell.clipboardReadText = () => (isHeld ? '' : copied)
  shell.clipboardWriteText = (text) => {
    if (!isHeld) copied = text
    return true
  }
  await setLinkControl(true)
  for (let at = 0; at < 9; at++) {
    isHeld = false
    await vi.advanceTimersByTimeAsync(1000)
    isHeld = at % 3 < 2
    await handleDeskMessage({ t: 'clip', text: `theirs ${at}` }, link)
  }
  copied = 'ours'
  isHeld = false
  await vi.advanceTimersByTimeAsync(1000)
  expect(channel.sent.filter(({ t }) => t === 'clip')).toEqual([{ t: 'clip', text: 'ours' }])
})

test('the whole picture reaches the whole monitor, and nothing beside it', () => {
  const monitor = { x: -1920, y: 0, width: 1920, height: 1080 }
  expect(mapPointerToMonitor(0, 0, monitor)).toEqual({ x: -1920, y: 0 })
  expect(mapPointerToMonitor(1, 1, monitor)).toEqual({ x: -1, y: 1079 })
  expect(mapPointerToMonitor(0.5, 1.01, monitor)).toBe(null)
  expect(mapPointerToMonitor(0.5, Number.NaN, monitor)).toBe(null)
})
