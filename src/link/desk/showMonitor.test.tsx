import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { LinkInput, LinkScreen, PlatformBridge } from '@/core/platform/bridgeTypes'
import { toastRoot } from '@/core/notify/toast'
import { wait } from '@/core/wait'
import { setLinkControl } from '@/link/desk/control'
import { getDeskState } from '@/link/desk/deskState'
import { attachDeskVideo } from '@/link/desk/deskVideo'
import { shareLinkMonitor } from '@/link/desk/showMonitor'
import { setDeskSignalSender } from '@/link/desk/signalling'
import { handleDeskMessage } from '@/link/desk/takeDeskMessage'
import { startDeskTransport, stopDeskTransport } from '@/link/desk/transport'
import { FakeChannel, openDesk } from '@/link/testing/openDesk'

vi.mock('@/link/desk/iceServers', () => ({ linkIceServers: () => Promise.resolve([]) }))

class FakeTrack extends EventTarget {
  kind = 'video'
  readyState = 'live'
  size = { width: 1280, height: 720 }
  getSettings = () => this.size
  stop(): void {
    this.readyState = 'ended'
  }
  unplug(): void {
    this.stop()
    this.dispatchEvent(new Event('ended'))
  }
}

const bounds = { x: 0, y: 0, width: 1280, height: 720 }
let screens: LinkScreen[]
/** All that were captured, in order. */
let tracks: FakeTrack[]
const prepareDisplayCapture = vi.fn<NonNullable<PlatformBridge['prepareDisplayCapture']>>()

beforeEach(() => {
  screens = ['1', '2'].map((displayId) => ({ id: `screen:${displayId}`, name: displayId, bounds, displayId }))
  tracks = []
  prepareDisplayCapture.mockReset().mockResolvedValue(true)
  window.tremzorchat = {
    platform: 'win32',
    linkScreens: () => Promise.resolve(screens),
    linkArm: (on) => Promise.resolve(on),
    prepareDisplayCapture,
  }
  const getDisplayMedia = () => {
    const track = new FakeTrack()
    tracks.push(track)
    return Promise.resolve({ getTracks: () => [track], getVideoTracks: () => [track] })
  }
  Object.defineProperty(navigator, 'mediaDevices', { configurable: true, value: { getDisplayMedia } })
})

afterEach(() => {
  stopDeskTransport()
  vi.unstubAllGlobals()
  Reflect.deleteProperty(navigator, 'mediaDevices')
  delete window.tremzorchat
})

/** A host whose connection sends whatever track it is given. */
function openHost(grant?: Parameters<typeof openDesk>[1]) {
  const { link, channel } = openDesk('host', grant)
  link.screen = fakeSender()
  return { link, channel, sent: () => link.screen!.track }
}

function fakeSender(): RTCRtpSender {
  const sender = {
    track: null as unknown,
    replaceTrack(track: unknown) {
      sender.track = track
      return Promise.resolve()
    },
  }
  return sender as unknown as RTCRtpSender
}

test('the latest choice is shown, and no other picture is taken any more', async () => {
  const { link, sent } = openHost()
  await handleDeskMessage({ t: 'watch', id: 'screen:2' }, link)
  expect(tracks).toEqual([]) // nobody has shown anything yet
  expect(await Promise.all([shareLinkMonitor('screen:1'), shareLinkMonitor('screen:2')])).toEqual([null, null])
  expect(getDeskState()).toMatchObject({ sharing: true, watching: 'screen:2' })
  await setLinkControl(true)
  await handleDeskMessage({ t: 'watch', id: 'screen:1' }, link)
  expect(getDeskState()).toMatchObject({
    watching: 'screen:1',
    armed: true,
    note: expect.stringContaining('Управление включено'),
  })
  expect(sent()).toBe(tracks.at(-1))
  expect(tracks.filter(({ readyState }) => readyState === 'live')).toHaveLength(1)
  stopDeskTransport()
  expect(tracks.filter(({ readyState }) => readyState === 'live')).toEqual([])
})

test('whoever only looks sees what was chosen for him, and may ask for another one', async () => {
  const { link, sent } = openHost()
  const notifyShow = vi.fn<NonNullable<PlatformBridge['notifyShow']>>().mockResolvedValue({ ok: true })
  window.tremzorchat!.notifyShow = notifyShow
  await shareLinkMonitor('screen:2')
  for (const id of ['screen:1', 'screen:9', 'screen:1']) await handleDeskMessage({ t: 'watch', id }, link)
  expect([sent(), tracks.length]).toEqual([tracks[0], 1])
  expect(getDeskState()).toMatchObject({ watching: 'screen:2', wanted: 'screen:1' })
  expect(notifyShow).toHaveBeenCalledOnce()
  expect(toastRoot().querySelectorAll('.toast')).toHaveLength(1)
  toastRoot().querySelector<HTMLButtonElement>('.toast-action')!.click()
  await vi.waitFor(() => expect(getDeskState()).toMatchObject({ watching: 'screen:1', wanted: '' }))

  // The owner takes control away while the next monitor opens.
  await setLinkControl(true)
  let prepared = (_done: boolean) => {}
  prepareDisplayCapture.mockImplementation(() => new Promise((resolve) => (prepared = resolve)))
  const wish = handleDeskMessage({ t: 'watch', id: 'screen:2' }, link)
  await vi.waitFor(() => expect(prepareDisplayCapture).toHaveBeenCalledTimes(3))
  await setLinkControl(false)
  prepared(true)
  await wish
  expect([getDeskState().watching, sent()]).toEqual(['screen:1', tracks[1]])
})

test('a choice that fails leaves the picture before it moving', async () => {
  const { sent } = openHost()
  await shareLinkMonitor('screen:1')
  let answer = (_done: unknown) => {}
  window.tremzorchat!.linkUseScreen = () => new Promise((resolve) => (answer = resolve))
  const second = shareLinkMonitor('screen:2')
  await vi.waitFor(() => expect(sent()).toBe(tracks[1]))
  prepareDisplayCapture.mockResolvedValue(false)
  expect(await shareLinkMonitor('screen:1')).toBe('Монитор не выбран')
  answer(true)
  expect([await second, getDeskState().watching]).toEqual([null, 'screen:2'])
  expect(tracks.map(({ readyState }) => readyState)).toEqual(['ended', 'live'])
})

test('a press lands where it was aimed, also when the screen has another size or place by now', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const inputs: LinkInput[] = []
  window.tremzorchat!.linkInput = (input) => inputs.push(input)
  const { link } = openHost()
  await shareLinkMonitor('screen:1')
  await setLinkControl(true)
  const press = (b: number) => handleDeskMessage({ t: 'ptr', x: 0.5, y: 0.5, b }, link)
  await press(1)
  screens[0]!.bounds = { x: 0, y: 0, width: 800, height: 600 }
  tracks[0]!.size = { width: 800, height: 600 }
  await Promise.all([press(3), press(4)])
  screens[0]!.bounds = { x: -800, y: 0, width: 800, height: 600 } // a television is the main screen now
  await vi.advanceTimersByTimeAsync(3000)
  await press(1)
  expect(inputs.map((input) => 'x' in input && [input.x, input.y, 'b' in input && input.b])).toEqual([
    [640, 360, 1],
    [640, 360, 2], // let go where it was pressed
    [400, 300, 3],
    [400, 300, 4],
    [-400, 300, 1],
  ])
})

test('nobody clicks blindly into a monitor that was unplugged', async () => {
  const { link, channel } = openHost()
  await shareLinkMonitor('screen:1')
  await setLinkControl(true)
  screens.shift()
  tracks[0]!.unplug()
  await vi.waitFor(() => expect(getDeskState().note).toBe('Монитор не открылся'))
  expect(getDeskState()).toMatchObject({ armed: false, sharing: false, monitors: [{ id: 'screen:2', name: '2' }] })
  expect(await setLinkControl(true)).toBe('Сначала выберите монитор')
  expect(channel.sent).toContainEqual({ t: 'watching', id: '' })

  await handleDeskMessage({ t: 'watch', id: 'screen:2' }, link) // nobody may sit there
  expect(getDeskState()).toMatchObject({ armed: true, watching: 'screen:2' })
  await setLinkControl(false)
  let sayYes = (_yes: boolean) => {}
  window.tremzorchat!.linkArm = (on) => (on ? new Promise((resolve) => (sayYes = resolve)) : Promise.resolve(false))
  const asked = setLinkControl(true)
  tracks[1]!.unplug()
  sayYes(true)
  expect([await asked, getDeskState().armed]).toEqual(['Сначала выберите монитор', false])

  await shareLinkMonitor('screen:2')
  window.tremzorchat!.linkArm = (on) => Promise.resolve(on)
  await setLinkControl(true)
  const now = vi.spyOn(Date, 'now')
  tracks.at(-1)!.unplug()
  now.mockReturnValue(Date.now() + 60_000) // the owner counts on it by now
  await handleDeskMessage({ t: 'watch', id: 'screen:2' }, link)
  now.mockRestore()
  expect(getDeskState()).toMatchObject({ armed: false, sharing: false, wanted: 'screen:2' })

  await shareLinkMonitor('screen:2')
  await setLinkControl(true)
  tracks.at(-1)!.unplug()
  await shareLinkMonitor('screen:2') // the owner is there, and decides anew
  await handleDeskMessage({ t: 'watch', id: 'screen:2' }, link)
  expect(getDeskState()).toMatchObject({ armed: false, watching: 'screen:2' })
})

/** What a host asks of its connection. */
class FakeConnection {
  static latest: FakeConnection
  channel = new FakeChannel() as FakeChannel & Partial<Pick<RTCDataChannel, 'onopen'>>
  ondatachannel?: (event: { channel: FakeChannel }) => void
  signalingState = 'stable'
  localDescription = { sdp: '' }
  constructor() {
    FakeConnection.latest = this
  }
  createDataChannel = () => this.channel
  createOffer = () => Promise.resolve({})
  setLocalDescription = () => Promise.resolve()
  addTransceiver = () => ({ sender: fakeSender() })
  close(): void {}
}

async function startHost(auto: boolean): Promise<FakeConnection> {
  await startDeskTransport({ sid: 'session1', peerKind: 'web', caller: false, auto })
  const { latest } = FakeConnection
  latest.channel.onopen!.call(latest.channel as unknown as RTCDataChannel, new Event('open'))
  return latest
}

test('what one session was allowed never reaches the next, nor a channel that the viewer opens', async () => {
  vi.stubGlobal('RTCPeerConnection', FakeConnection)
  setDeskSignalSender(() => true)
  const linkArm = vi.spyOn(window.tremzorchat!, 'linkArm')
  const answers: ((value: unknown) => void)[] = []
  window.tremzorchat!.linkUseScreen = () => new Promise((resolve) => answers.push(resolve))
  await startHost(true)
  await vi.waitFor(() => expect(answers).toHaveLength(1))

  const { ondatachannel } = await startHost(false)
  const shared = shareLinkMonitor('screen:1')
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!(true)
  expect(await shared).toBe(null)
  answers[0]!(true)
  await wait(0)
  expect(linkArm).not.toHaveBeenCalledWith(true)

  const foreign = new FakeChannel()
  ondatachannel!({ channel: foreign })
  expect(foreign.readyState).toBe('closed')
})

test('the viewer sees a picture only while there is one', async () => {
  const { link } = openDesk('watch')
  const video = document.createElement('video')
  attachDeskVideo(video)
  link.picture = new MediaStream()
  await handleDeskMessage({ t: 'watching', id: 'screen:1' }, link)
  expect([video.srcObject, getDeskState().sharing]).toEqual([link.picture, true])
  await handleDeskMessage({ t: 'watching', id: '' }, link)
  expect([video.srcObject, getDeskState().sharing]).toEqual([null, false])
  attachDeskVideo(null)
})

test('a grant opens its own monitor, as long as that is there', async () => {
  openHost({ sourceId: 'screen:2', displayId: '2' })
  expect(await shareLinkMonitor('screen:1')).toBe('Этот монитор не разрешён для доверенного доступа')
  expect(await shareLinkMonitor('screen:2')).toBe(null)
  expect(prepareDisplayCapture).toHaveBeenCalledExactlyOnceWith({
    sourceId: 'screen:2',
    audio: false,
    trustedDisplayId: '2',
  })
  expect(getDeskState().monitors).toEqual([{ id: 'screen:2', name: '2' }])
  screens[1]!.displayId = '3' // another monitor in its place
  expect(await shareLinkMonitor('screen:2')).toBe('Разрешённый монитор больше недоступен')
  expect(tracks.at(-1)!.readyState).toBe('ended')
})

test('what the shell refuses is not shown', async () => {
  openHost()
  prepareDisplayCapture.mockResolvedValue(false)
  expect(await shareLinkMonitor('screen:1')).toBe('Монитор не выбран')
  prepareDisplayCapture.mockRejectedValue(new Error('pipe closed'))
  expect([await shareLinkMonitor('screen:1'), getDeskState().sharing]).toEqual(['Монитор не открылся', false])
})
