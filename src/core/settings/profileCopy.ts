import { isRecord } from '@/core/json'
import { type Settings, SETTINGS_DEFAULTS } from '@/core/settings/defaults'
import { normalizePercent, normalizeSetting, textList } from '@/core/settings/normalize'

const SWITCHES = [
  'showNotifications',
  'soundOnMessage',
  'systemSoundsEnabled',
  'soundOnStart',
  'soundsPicked',
  'cabinAutoGainControl',
  'cabinEchoCancellation',
  'cabinVoiceThresholdAuto',
  'cabinMicMuted',
  'cabinListenOnly',
  'cabinPtt',
  'cabinHideVideo',
  'omemoBlindTrust',
  'enterToSend',
  'openAtLogin',
  'startMinimized',
  'audioOutputExplicit',
  'radarEnabled',
  'linkOpen',
] as const
const TEXTS = ['nickColor', 'audioInputId', 'audioOutputId', 'videoInputId', 'xmppDomain', 'xmppWsUrl', 'turnHost']
const NORMALIZED = [
  'systemSoundVolume',
  'cabinMicGain',
  'cabinVoiceThresholdDb',
  'cabinPeople',
  'look',
  'motion',
  'tre',
] as const
const VOLUMES = ['msgVolume', 'ringVolume', 'callVolume', 'cabinPresenceVolume', 'musicVolume'] as const
/** Volumes that were once defaults and proved too low: raised once. */
const RAISED: Partial<Record<(typeof VOLUMES)[number], number>> = { msgVolume: 60, ringVolume: 70 }
/** Sounds that were once defaults; someone who picked one keeps it. */
const FORMER_SOUNDS = { messageSoundId: 'msg-sonar', callSoundId: 'call-beacon' } as const

/**
 * What the settings copy in the profile folder says, without the bot token. It may be older than the program
 * or edited by hand, so only sound values pass.
 */
export function settingsFromProfile(copy: Record<string, unknown>): Partial<Settings> {
  const taken: Record<string, unknown> = { omemoEnabled: true, appLook: 'space' }
  for (const key of SWITCHES) if (typeof copy[key] === 'boolean') taken[key] = copy[key]
  for (const key of TEXTS) if (typeof copy[key] === 'string') taken[key] = copy[key]
  for (const key of NORMALIZED) if (copy[key] !== undefined) taken[key] = normalizeSetting(key, copy[key])
  if (typeof copy.noiseSuppression === 'string')
    taken.noiseSuppression = normalizeSetting('noiseSuppression', copy.noiseSuppression)
  for (const key of VOLUMES) {
    if (typeof copy[key] !== 'number' || !Number.isFinite(copy[key])) continue
    const volume = normalizePercent(copy[key], SETTINGS_DEFAULTS[key])
    taken[key] = volume === RAISED[key] && copy.volumesRaised !== true ? SETTINGS_DEFAULTS[key] : volume
  }
  for (const key of ['messageSoundId', 'callSoundId'] as const) {
    const sound = copy[key]
    if (typeof sound !== 'string' || !sound) continue
    taken[key] = sound === FORMER_SOUNDS[key] && copy.soundsPicked !== true ? SETTINGS_DEFAULTS[key] : sound
  }
  if (typeof copy.passportRelayUrl === 'string') taken.passportRelayUrl = copy.passportRelayUrl.trim()
  if (isRecord(copy.omemoDeviceTrust)) taken.omemoDeviceTrust = copy.omemoDeviceTrust
  if (Array.isArray(copy.linkDeny)) taken.linkDeny = textList(copy.linkDeny)
  return taken as Partial<Settings>
}
