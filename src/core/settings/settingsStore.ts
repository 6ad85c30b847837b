import { profileBridge, saveSettingsToDisk } from '@/core/account/profileFolder'
import { isSealed } from '@/core/account/secretSeal'
import { chosenWebsocketUrl, cleanTelegramBotToken } from '@/core/config'
import { decisionCopy } from '@/core/decisionCopy'
import { log } from '@/core/log/logger'
import { observableStore, readStoredState, storedForm } from '@/core/observableStore'
import { changedFields, followOtherTab, keepRecord } from '@/core/otherTab'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { setRadarEnabled } from '@/core/ports'
import { botTokenSeal } from '@/core/settings/botTokenSeal'
import { type Settings, SETTINGS_DEFAULTS } from '@/core/settings/defaults'
import '@/core/settings/formerPlace' // before the first change
import { normalizeSetting, normalizeSettings, normalizeSystemSoundVolume } from '@/core/settings/normalize'
import { settingsFromProfile } from '@/core/settings/profileCopy'
import { holdItem, readItem, writeItem } from '@/core/storedItem'

const STORAGE_KEY = 'tremzorchat-settings'
const MIRROR_DELAY_MS = 300

interface SettingsState extends Settings {
  /** The settings dialog is open, at this section. */
  open: boolean
  section: string
  /** The profile folder's copy has been applied. */
  hydratedFromDisk: boolean

  setOpen: (open: boolean) => void
  setSection: (section: string) => void
  setAppLook: (look: string) => void
  /** Changes any settings. Everything that changes them goes through here. */
  patch: (changes: Partial<Settings>) => void
  resetMediaToSystemDefault: () => void
  /** Takes over the copy kept in the profile folder. */
  applyFromDisk: (copy: Record<string, unknown>) => void
}

const NORMALIZED_AT_ONCE = [
  'cabinMicGain',
  'cabinAutoGainControl',
  'cabinEchoCancellation',
  'cabinVoiceThresholdAuto',
  'cabinVoiceThresholdDb',
  'audioOutputExplicit',
] as const

/** A standard server address belongs to its domain: it doesn't outlive a move to another one. */
function withOwnEndpoint(current: Settings, changes: Partial<Settings>): Partial<Settings> {
  const { xmppDomain, xmppWsUrl } = changes
  if (xmppDomain === undefined || xmppWsUrl !== undefined || xmppDomain === current.xmppDomain) return changes
  return { ...changes, xmppWsUrl: chosenWebsocketUrl(current) }
}

const stored = readStoredState(STORAGE_KEY) ?? {}
const loaded = normalizeSettings(stored)

/** The application's settings: of this device, not of an account. */
export const useSettings = observableStore<SettingsState>((set, get) => ({
  ...loaded,
  telegramBotToken: isSealed(loaded.telegramBotToken) ? '' : loaded.telegramBotToken,
  open: false,
  section: 'general',
  hydratedFromDisk: false,

  setOpen: (open) => set({ open }),
  setSection: (section) => set({ section }),
  setAppLook(appLook) {
    set({ appLook })
    scheduleSettingsMirror()
  },
  patch(changes) {
    const { telegramBotToken, radarEnabled } = changes
    if (telegramBotToken !== undefined) takeBotToken(telegramBotToken)
    const normalized = NORMALIZED_AT_ONCE.filter((key) => key in changes).map((key) => [
      key,
      normalizeSetting(key, changes[key]),
    ])
    for (const key of Object.keys(changes)) closedElsewhere.delete(key)
    set({ ...withOwnEndpoint(get(), changes), ...Object.fromEntries(normalized), omemoEnabled: true })
    scheduleSettingsMirror()
    if ('openAtLogin' in changes || 'startMinimized' in changes) {
      endFirstRun() // the user, or whoever installed the program, has decided
      platformBridge()?.setOpenAtLogin?.(get().openAtLogin)
    }
    if (typeof radarEnabled === 'boolean') setRadarEnabled(radarEnabled)
  },
  resetMediaToSystemDefault() {
    set({ audioInputId: 'default', audioOutputId: 'default', videoInputId: 'default', audioOutputExplicit: false })
    scheduleSettingsMirror()
  },
  applyFromDisk(copy) {
    const taken = { ...settingsFromProfile(copy), ...takeStoredToken(copy.telegramBotToken) }
    const firstRun = endFirstRun()
    if (firstRun) {
      taken.openAtLogin = taken.startMinimized = true
      platformBridge()?.setOpenAtLogin?.(true)
    }
    set({ ...withOwnEndpoint(get(), taken), hydratedFromDisk: true })
    if (firstRun || copy.omemoEnabled === false) scheduleSettingsMirror()
  },
}))

const botToken = botTokenSeal(stored.telegramBotToken, {
  opened(token) {
    const telegramBotToken = cleanTelegramBotToken(token)
    if (!telegramBotToken) botToken.seal('')
    takeStored({ telegramBotToken })
  },
  sealed() {
    writeRecord()
    saveCopy()
    scheduleSettingsMirror()
  },
})

function takeBotToken(token: string): void {
  if (!token || token !== useSettings.getState().telegramBotToken) botToken.seal(token)
}

/** Takes the bot token out of a copy of the settings. An encrypted one follows once it is decrypted. */
function takeStoredToken(token: unknown): Partial<Settings> {
  if (typeof token !== 'string' || token === botToken.form()) return {} // a token that can't be encrypted is in no copy
  if (isSealed(token)) {
    void botToken.open(token).then(writeRecord)
    return {}
  }
  const telegramBotToken = cleanTelegramBotToken(token)
  takeBotToken(telegramBotToken)
  return { telegramBotToken }
}

/** The program starts with the computer unless the user decides otherwise. Answers whether nothing was decided yet. */
const endFirstRun = (): boolean => readItem('tc_autostart_v1') === null && writeItem('tc_autostart_v1', '1')

/** What keeps the microphone shut in another tab. This one goes on as it is, but its record mustn't undo that. */
const closedElsewhere = new Set<string>()
const closedFields = () => Object.fromEntries([...closedElsewhere].map((name) => [name, true]))

/** The record as it is stored, here and in the profile folder. */
const settingsForDisk = (settings: Settings): Settings => ({
  ...normalizeSettings({ ...settings, ...closedFields() }),
  telegramBotToken: botToken.form(),
})

let storageFailed = false

function writeRecord(): void {
  const isStored = holdItem(STORAGE_KEY, storedForm(settingsForDisk(useSettings.getState())))
  if (!isStored && !storageFailed) log.warn('settings', 'settings not stored')
  storageFailed = !isStored
}

const takeStored = keepRecord(useSettings, (now, before) => {
  writeRecord()
  if (COPIED.some((key) => now[key] !== before[key])) saveCopy()
})

/** A microphone never opens because of what is done in another tab. */
const OF_THIS_TAB = new Set(['cabinMicMuted', 'cabinListenOnly', 'cabinPtt'])

followOtherTab(STORAGE_KEY, (before, after) => {
  const { telegramBotToken: token, ...changes } = changedFields(before, after)
  const isKnown = (name: string) => Object.hasOwn(SETTINGS_DEFAULTS, name) && Object.hasOwn(after, name) // an older version has fewer
  const names = Object.keys(changes).filter((name) => isKnown(name) && !OF_THIS_TAB.has(name))
  const taken = names.map((name) => [name, normalizeSetting(name as keyof Settings, changes[name])])
  if (isSealed(token)) void botToken.open(token)
  else if (token === '') {
    botToken.seal('')
    taken.push(['telegramBotToken', ''])
  }
  for (const name of OF_THIS_TAB)
    if (changes[name] === true) closedElsewhere.add(name)
    else if (name in changes) closedElsewhere.delete(name)
  if (taken.length > 0) takeStored(Object.fromEntries(taken) as Partial<Settings>)
})

/** Whether the last change outlives this run. */
export const areSettingsStored = (): boolean => !storageFailed || profileBridge() !== undefined

/** A crash mustn't undo a "no", nor an evening's choice of colours. Decisions about devices have a copy of their own. */
const COPIED = (Object.keys(SETTINGS_DEFAULTS) as (keyof Settings)[]).filter((key) => key !== 'omemoDeviceTrust')

const copy = decisionCopy<Partial<Settings>>(
  STORAGE_KEY,
  () => {
    const settings = settingsForDisk(useSettings.getState())
    return Object.fromEntries(COPIED.map((key) => [key, settings[key]]))
  },
  ({ telegramBotToken, ...copied }) => {
    const settings = useSettings.getState()
    const taken = COPIED.filter((key) => key in copied && settings[key] === loaded[key]) // else decided since the start
    useSettings.setState({
      ...Object.fromEntries(taken.map((key) => [key, normalizeSetting(key, copied[key as keyof typeof copied])])),
      ...takeStoredToken(telegramBotToken),
    })
    return areSettingsStored()
  },
  () => !profileBridge(), // a shell's profile folder has them without a second copy
)

function saveCopy(): void {
  if (!profileBridge()) copy.save(areSettingsStored())
}

let mirrorTimer: ReturnType<typeof setTimeout> | undefined
let mirrored = Promise.resolve()

function writeMirror(): void {
  clearTimeout(mirrorTimer)
  mirrorTimer = undefined
  mirrored = saveSettingsToDisk({ ...settingsForDisk(useSettings.getState()) })
}

function scheduleSettingsMirror(): void {
  if (!profileBridge()) return
  clearTimeout(mirrorTimer)
  mirrorTimer = setTimeout(writeMirror, MIRROR_DELAY_MS)
}

/**
 * Brings the profile folder's copy up to date now. The next start applies that copy, so a change of the last
 * moment that isn't in it would be undone.
 */
export async function flushSettingsMirror(): Promise<void> {
  if (mirrorTimer) writeMirror() // before the first wait: a closing page gets no second turn
  await mirrored
  await botToken.settled()
  if (mirrorTimer) writeMirror()
  await mirrored
}

if (typeof window !== 'undefined') window.addEventListener('pagehide', () => void flushSettingsMirror())

/** The factor for every system sound. */
export function systemSoundGain(settings: Pick<Settings, 'systemSoundsEnabled' | 'systemSoundVolume'>): number {
  return settings.systemSoundsEnabled === false ? 0 : normalizeSystemSoundVolume(settings.systemSoundVolume) / 100
}

/** The bot token to use: the given one, else the user's own. */
export function resolveTelegramBotToken(token?: string): string {
  return cleanTelegramBotToken(token?.trim() || useSettings.getState().telegramBotToken)
}
