import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { untilInDatabase } from '@/core/testing/killedBrowser'
import { DENIED_TELEGRAM_BOT } from '@/core/deployment'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'

let items: Map<string, string>
let isFull: boolean
let bridge: PlatformBridge

beforeEach(() => {
  items = new Map()
  isFull = false
  bridge = {}
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => items.get(key) ?? null,
    setItem(key: string, value: string) {
      if (isFull) throw new Error('full')
      items.set(key, value)
    },
  })
  emptyDatabases()
  vi.stubGlobal('window', Object.assign(new EventTarget(), { tremzorchat: bridge }))
})

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
  vi.resetModules()
})

/** Starts the program anew over what is stored. */
async function start(state?: object) {
  if (state) items.set('tremzorchat-settings', JSON.stringify({ state, version: 0 }))
  vi.resetModules()
  return import('@/core/settings/settingsStore')
}

const storedRecord = () => JSON.parse(items.get('tremzorchat-settings')!)

test('stored values are brought into range, unknown ids and keys are dropped', async () => {
  const { useSettings } = await start({
    systemSoundVolume: 250,
    cabinVoiceThresholdDb: -47.6,
    omemoEnabled: false,
    radarEnabled: 'no',
    xmppDomain: null,
    look: { selected: 'pink', backdrop: 'orbiscope', palettes: { metal: { glow: 75, primary: '#ABCDEF', font: 'x' } } },
    cabinPeople: { __proto__: null, a: { volume: 9 }, b: { volume: 1 }, c: { muted: true }, d: 5 },
    open: true,
    section: 'sounds',
  })
  const state = useSettings.getState()
  expect(state).toMatchObject({
    systemSoundVolume: 200,
    cabinVoiceThresholdDb: -48,
    omemoEnabled: true,
    radarEnabled: true,
    xmppDomain: '',
    open: false,
    cabinPeople: { a: { volume: 3, muted: false }, c: { volume: 1, muted: true } },
  })
  expect(state.look).toMatchObject({ selected: 'gold', backdrop: 'hubble' })
  expect(state.look.palettes.metal).toMatchObject({ glow: 60, primary: '#abcdef', font: 'mikro', angle: 150 })

  state.patch({ enterToSend: false, omemoEnabled: false, cabinMicGain: 7 })
  expect(useSettings.getState()).toMatchObject({ omemoEnabled: true, cabinMicGain: 3 })
  expect(storedRecord()).toMatchObject({ version: 0, state: { enterToSend: false, systemSoundVolume: 200 } })
  expect(Object.keys(storedRecord().state)).toHaveLength(52)
})

test('who showed his place is still known after the settings have dropped it', async () => {
  const before = { geoShare: true, geoDeny: ['boris@kavinta.test'], geoSeenBy: ['vera@kavinta.test'] }
  const { useSettings } = await start(before)
  useSettings.getState().applyFromDisk({ enterToSend: false })
  await start()
  expect(storedRecord().state).not.toHaveProperty('geoShare')
  expect(JSON.parse(items.get('tremzor.geoBefore')!)).toEqual(before)
})

test('a record of another version is ignored', async () => {
  items.set('tremzorchat-settings', JSON.stringify({ state: { msgVolume: 5 }, version: 1 }))
  const { useSettings } = await start()
  expect(useSettings.getState().msgVolume).toBe(85)
})

test('a standard server address does not outlive its domain', async () => {
  const { useSettings } = await start({ xmppDomain: 'a.test', xmppWsUrl: 'wss://a.test/xmpp-websocket' })
  const { patch } = useSettings.getState()
  patch({ xmppDomain: 'b.test' })
  expect(useSettings.getState().xmppWsUrl).toBe('')
  patch({ xmppWsUrl: 'wss://proxy.test/ws' })
  patch({ xmppDomain: 'c.test' })
  expect(useSettings.getState().xmppWsUrl).toBe('wss://proxy.test/ws')
})

test('the profile copy gets the last of several quick changes, and a flush does not wait for it', async () => {
  vi.useFakeTimers()
  bridge.profileLoad = () => Promise.resolve({})
  const save = (bridge.profileSaveSettings = vi.fn(() => Promise.resolve({ ok: true })))
  const { useSettings, flushSettingsMirror } = await start()
  const { patch, setOpen } = useSettings.getState()
  for (const msgVolume of [1, 2, 3]) patch({ msgVolume })
  setOpen(true)
  await vi.advanceTimersByTimeAsync(300)
  expect(save.mock.calls).toEqual([[expect.objectContaining({ msgVolume: 3 })]])

  patch({ omemoDeviceTrust: { 'bob@a.test|7': 'untrusted' } })
  void flushSettingsMirror()
  expect(save).toHaveBeenLastCalledWith(expect.objectContaining({ omemoDeviceTrust: { 'bob@a.test|7': 'untrusted' } }))
  await vi.advanceTimersByTimeAsync(1000)
  expect(save).toHaveBeenCalledTimes(2)
})

test('the profile copy is applied with its migrations', async () => {
  const setOpenAtLogin = (bridge.setOpenAtLogin = vi.fn())
  const { useSettings } = await start({ closeToTray: false, nickColor: '#112233' })
  const { applyFromDisk } = useSettings.getState()
  applyFromDisk({
    msgVolume: 60,
    ringVolume: 71,
    callVolume: 'loud',
    messageSoundId: 'msg-sonar',
    openAtLogin: false,
    closeToTray: true,
    nickColor: 5,
    linkDeny: ['a@a.test', 3],
  })
  expect(useSettings.getState()).toMatchObject({
    msgVolume: 85,
    ringVolume: 71,
    callVolume: 100,
    messageSoundId: 'msg-tremzor-beep',
    openAtLogin: true,
    closeToTray: false,
    nickColor: '#112233',
    linkDeny: ['a@a.test'],
    hydratedFromDisk: true,
  })
  expect(setOpenAtLogin).toHaveBeenCalledWith(true)

  const chosen = { openAtLogin: false, msgVolume: 60, messageSoundId: 'msg-sonar' }
  applyFromDisk({ ...chosen, volumesRaised: useSettings.getState().volumesRaised, soundsPicked: true })
  expect(useSettings.getState()).toMatchObject(chosen)
})

test('autostart comes by itself only while nobody has decided', async () => {
  bridge.profileLoad = () => Promise.resolve({})
  const save = (bridge.profileSaveSettings = vi.fn((_copy: object) => Promise.resolve({ ok: true })))
  const setOpenAtLogin = (bridge.setOpenAtLogin = vi.fn())
  const untouched = await start()
  untouched.useSettings.getState().applyFromDisk({ openAtLogin: false })
  await untouched.flushSettingsMirror()
  expect(save.mock.lastCall).toEqual([expect.objectContaining({ openAtLogin: true, startMinimized: true })])

  items.clear()
  const first = await start()
  first.useSettings.getState().patch({ startMinimized: false })
  expect(setOpenAtLogin).toHaveBeenLastCalledWith(true) // as the switch shows
  first.useSettings.getState().patch({ openAtLogin: false })
  await first.flushSettingsMirror()
  const second = await start()
  second.useSettings.getState().applyFromDisk({ ...save.mock.lastCall![0] })
  expect(second.useSettings.getState()).toMatchObject({ openAtLogin: false, startMinimized: false })
  expect(setOpenAtLogin).toHaveBeenLastCalledWith(false)
})

test('the bot token is stored sealed only and survives restarts', async () => {
  const first = await start({ telegramBotToken: '5:older' })
  expect(first.useSettings.getState().telegramBotToken).toBe('5:older')
  await first.flushSettingsMirror()
  expect(items.get('tremzorchat-settings')).not.toContain('5:older')

  first.useSettings.getState().patch({ telegramBotToken: '5:secret' })
  expect(items.get('tremzorchat-settings')).not.toContain('5:secret')
  await first.flushSettingsMirror()
  const { telegramBotToken: sealed } = storedRecord().state

  const second = await start()
  second.useSettings.getState().patch({ msgVolume: 7 }) // before the token is open
  expect(storedRecord().state.telegramBotToken).toBe(sealed)
  await second.flushSettingsMirror()
  expect(second.useSettings.getState().telegramBotToken).toBe('5:secret')

  second.useSettings.getState().applyFromDisk({ telegramBotToken: 'sealed:AAAAAAAAAAAAAAAAAAAAAAAAAAAA' })
  await second.flushSettingsMirror()
  expect(second.resolveTelegramBotToken()).toBe('5:secret')

  second.useSettings.getState().patch({ telegramBotToken: '' })
  expect(storedRecord().state.telegramBotToken).toBe('')
  expect(second.resolveTelegramBotToken(`${DENIED_TELEGRAM_BOT}:x`)).toBe('')
})

test('without a place for the sealing key the token lives for the run only', async () => {
  vi.stubGlobal('indexedDB', undefined)
  const { useSettings, flushSettingsMirror } = await start()
  useSettings.getState().patch({ telegramBotToken: '5:secret' })
  await flushSettingsMirror()
  useSettings.getState().patch({ msgVolume: 7 })
  expect(storedRecord().state.telegramBotToken).toBe('')
  useSettings.getState().applyFromDisk(storedRecord().state) // as the login screen does after a sign-out
  expect(useSettings.getState().telegramBotToken).toBe('5:secret')
})

test('what another tab changes is taken over, not undone; only the microphone stays as it is here', async () => {
  const sealed = await start({ telegramBotToken: '5:older' })
  await sealed.flushSettingsMirror()
  const token = storedRecord().state.telegramBotToken as string
  const { useSettings, flushSettingsMirror } = await start({ telegramBotToken: '', cabinMicMuted: true })
  const here = { msgVolume: 7, nickColor: '#112233' }
  useSettings.getState().patch(here)
  const before = items.get('tremzorchat-settings')!
  const elsewhere = { linkDeny: ['eve@a.test'], enterToSend: false, cabinMicMuted: false, telegramBotToken: token }
  const { nickColor: _unknownToAnOlderVersion, ...known } = storedRecord().state
  const newValue = JSON.stringify({ state: { ...known, ...elsewhere }, version: 0 })
  items.set('tremzorchat-settings', newValue)
  const change = { key: 'tremzorchat-settings', oldValue: before, newValue }
  window.dispatchEvent(Object.assign(new Event('storage'), change))
  await flushSettingsMirror()
  expect(items.get('tremzorchat-settings')).toBe(newValue) // an answer could undo what was changed since
  useSettings.getState().setOpen(true)
  expect(storedRecord().state).toMatchObject({ ...elsewhere, ...here, cabinMicMuted: true })
  expect(useSettings.getState().telegramBotToken).toBe('5:older')
})

test('what was chosen while the storage was full holds after a reload', async () => {
  const first = await start({ msgVolume: 5 })
  isFull = true
  first.useSettings.getState().patch({ msgVolume: 7 })
  await untilInDatabase('tremzorchat-settings', '"msgVolume":7')

  const { useSettings } = await start()
  await import('@/core/decisionCopy').then(({ decisionsRestored }) => decisionsRestored())
  const { settings } = await import('@/core/account/savedAccount').then(({ loadProfile }) => loadProfile())
  useSettings.getState().applyFromDisk(settings)
  expect(useSettings.getState().msgVolume).toBe(7)
})
