import { expect, onTestFinished, test, vi } from 'vitest'
import { useRecordPress } from '@/chat/composer/useRecordPress'
import { cancelVoice, putVoiceAway, recordVoiceMessage, runningVoice, showComposer } from '@/chat/composer/voiceMessage'
import { startVoiceRecording } from '@/chat/composer/voiceRecording'
import { accountReset } from '@/core/account/accountReset'
import { clearToasts, toastRoot } from '@/core/notify/toast'
import { areOthersHeard, interruptRecordings, isOverheard } from '@/core/recordings'
import { useSession } from '@/core/session/sessionStore'
import { mount, send } from '@/look/testing/mount'
import { filesTo, useFileOutbox } from '@/media/outbox/fileOutbox'

vi.mock('@/chat/composer/voiceRecording')

const [anna, boris] = ['anna@kavinta.test', 'boris@kavinta.test']

test('the microphone of a held recording closes with the composer, that of a locked one with the account', async () => {
  const discard = vi.fn<() => void>()
  vi.mocked(startVoiceRecording).mockResolvedValue({ finish: () => Promise.resolve(null), discard, rest: () => {} })
  useSession.getState().setOnline(`${anna}/here`)

  let leave = showComposer()
  await recordVoiceMessage(anna, boris)
  leave()
  expect([runningVoice(), discard.mock.calls.length]).toEqual([undefined, 1])

  leave = showComposer()
  await recordVoiceMessage(anna, boris, { locked: true })
  leave()
  expect([runningVoice()?.chat, discard.mock.calls.length]).toEqual([boris, 1])
  for (const forget of accountReset) forget()
  expect([runningVoice(), discard.mock.calls.length]).toEqual([undefined, 2])
})

test('a talk that begins keeps what was said so far, for that chat alone, and sends nothing', async () => {
  const said = new File(['x'], 'voice.webm', { type: 'audio/webm' })
  vi.mocked(startVoiceRecording).mockResolvedValue({
    finish: () => Promise.resolve(said),
    discard: () => {},
    rest: () => {},
  })
  useSession.getState().setOnline(`${anna}/here`)
  await recordVoiceMessage(anna, boris, { locked: true })
  interruptRecordings()
  await vi.waitFor(() => expect(filesTo(boris)).toMatchObject([{ held: true, spoken: true }]))
  expect(runningVoice()).toBeUndefined()
  useFileOutbox.setState({ files: [] })
})

test('a recording that a slip has thrown away can be taken back, by whoever spoke', async () => {
  const said = new File(['x'], 'voice.webm', { type: 'audio/webm' })
  vi.mocked(startVoiceRecording).mockResolvedValue({
    finish: () => Promise.resolve(said),
    discard: () => {},
    rest: () => {},
  })
  for (const [next, waiting] of [
    [anna, 1],
    [boris, 0],
  ] as const) {
    useSession.getState().setOnline(`${anna}/here`)
    await recordVoiceMessage(anna, boris, { locked: true })
    await putVoiceAway()
    expect(filesTo(boris)).toEqual([])
    useSession.getState().setOnline(`${next}/here`)
    toastRoot().querySelector<HTMLElement>('.toast-action')!.click()
    expect(useFileOutbox.getState().files).toHaveLength(waiting)
    useFileOutbox.setState({ files: [] })
    clearToasts()
  }
})

test('a microphone that ends by itself sends nothing: the user decides about what was said', async () => {
  vi.mocked(startVoiceRecording).mockResolvedValue({
    finish: () => Promise.resolve(null),
    discard: () => {},
    rest: () => {},
  })
  useSession.getState().setOnline(`${anna}/here`)
  await recordVoiceMessage(anna, boris)
  vi.mocked(startVoiceRecording).mock.lastCall![1]()
  expect(runningVoice()).toMatchObject({ broken: true, locked: true }) // the finger on the button sends nothing either
  cancelVoice()
})

test('nobody records for one person while others hear him', async () => {
  vi.mocked(startVoiceRecording).mockClear()
  const hangUp = isOverheard.connect(() => true)
  await recordVoiceMessage(anna, boris, { locked: true })
  expect(startVoiceRecording).not.toHaveBeenCalled()
  hangUp()
})

test('whoever records while he hears others reads that they may be in it', async () => {
  vi.mocked(startVoiceRecording).mockResolvedValue({
    finish: () => Promise.resolve(null),
    discard: () => {},
    rest: () => {},
  })
  useSession.getState().setOnline(`${anna}/here`)
  const hangUp = areOthersHeard.connect(() => true)
  await recordVoiceMessage(anna, boris, { locked: true })
  expect([runningVoice()?.chat, toastRoot().textContent]).toEqual([boris, expect.stringContaining('слова других')])
  cancelVoice()
  clearToasts()
  hangUp()
})

test.each([
  ['a phone', 'coarse', true, [[true], [false]], 3],
  ['a phone whose screen goes dark by itself', 'coarse', false, [], 63],
  ['a computer', 'fine', true, [], 63],
])('a recording in the pocket: %s', async (_where, pointer, staysOn, rests, seconds) => {
  const rest = vi.fn<(rests: boolean) => void>()
  vi.mocked(startVoiceRecording).mockResolvedValue({ finish: () => Promise.resolve(null), discard: () => {}, rest })
  const request = () => (staysOn ? Promise.resolve({ release: () => Promise.resolve() }) : Promise.reject(new Error()))
  Object.defineProperty(navigator, 'wakeLock', { configurable: true, value: { request } })
  vi.stubGlobal('matchMedia', (query: string) => ({ matches: query === `(pointer: ${pointer})` }))
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(false)
  vi.useFakeTimers()
  onTestFinished(() => {
    cancelVoice()
    clearToasts()
    vi.useRealTimers()
    vi.unstubAllGlobals()
    hidden.mockRestore()
    Reflect.deleteProperty(navigator, 'wakeLock')
  })
  const pass = async (isHidden: boolean, ms: number) => {
    hidden.mockReturnValue(isHidden)
    document.dispatchEvent(new Event('visibilitychange'))
    await vi.advanceTimersByTimeAsync(ms)
  }
  useSession.getState().setOnline(`${anna}/here`)
  await recordVoiceMessage(anna, boris, { locked: true })
  await vi.advanceTimersByTimeAsync(2000)
  await pass(true, 60_000)
  await pass(false, 1000)
  expect([rest.mock.calls, runningVoice()?.seconds]).toEqual([rests, seconds])
})

test('a microphone that another program holds is not called a forbidden one', async () => {
  vi.mocked(startVoiceRecording).mockRejectedValue(new DOMException('Could not start audio source', 'NotReadableError'))
  useSession.getState().setOnline(`${anna}/here`)
  await recordVoiceMessage(anna, boris)
  expect(toastRoot().textContent).toContain('заняты другой программой')
  clearToasts()
})

test.each([
  ['lets go says that nothing was recorded', -10, 'pointerup', undefined, 'Запись слишком короткая или пустая'],
  ['slides up records hands-free once it is open', -90, 'pointerup', true, ''],
  ['is taken away by the system records nothing', -10, 'pointercancel', undefined, ''],
])('while the microphone opens, a finger that %s', async (_name, clientY, end, locked, said) => {
  const Microphone = () => <button {...useRecordPress(() => void recordVoiceMessage(anna, boris)).handlers} />
  let open = () => {}
  vi.mocked(startVoiceRecording).mockImplementation(async (isCurrent) => {
    await new Promise<void>((resolve) => (open = resolve))
    return isCurrent() ? { finish: () => Promise.resolve(null), discard: () => {}, rest: () => {} } : null
  })
  vi.useFakeTimers()
  const unmount = mount(<Microphone />)
  onTestFinished(() => {
    cancelVoice()
    clearToasts()
    unmount()
    vi.useRealTimers()
  })
  useSession.getState().setOnline(`${anna}/here`)
  const button = document.querySelector('button')!
  button.setPointerCapture = () => {}
  const touch = (type: string, y = 0) => send(button, new PointerEvent(type, { bubbles: true, clientY: y }))
  touch('pointerdown')
  await vi.advanceTimersByTimeAsync(400)
  touch('pointermove', clientY)
  touch(end, clientY)
  open()
  await vi.advanceTimersByTimeAsync(0)
  expect([runningVoice()?.locked, toastRoot().textContent.replace('✕', '')]).toEqual([locked, said])
})
