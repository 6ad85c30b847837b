import { ASSISTANT_DEFAULTS, type AssistantSettings } from '@/core/settings/assistantSettings'
import { defaultLook, type Look, type MotionMode } from '@/core/theme/palettes'

/** How one person sounds in the cabins. */
export interface CabinPerson {
  /** Gain from 0 to 3. */
  volume: number
  muted: boolean
}

/** Everything that is kept between starts. Volumes are in percent; an empty text means the built-in value. */
export interface Settings {
  appLook: string
  /** Replaced as a whole, so its identity changes exactly when the look does. */
  look: Look
  motion: MotionMode
  tre: AssistantSettings
  passportRelayUrl: string

  audioInputId: string
  audioOutputId: string
  /** The user picked the output himself. */
  audioOutputExplicit: boolean
  videoInputId: string

  startMinimized: boolean
  openAtLogin: boolean
  closeToTray: boolean
  disableHardwareAcceleration: boolean

  showNotifications: boolean
  soundOnMessage: boolean
  systemSoundsEnabled: boolean
  /** Up to 200. */
  systemSoundVolume: number
  soundOnStart: boolean
  messageSoundId: string
  callSoundId: string
  /** The user picked a sound himself. */
  soundsPicked: boolean
  /** The volumes are no longer those of an old default. */
  volumesRaised: boolean
  msgVolume: number
  ringVolume: number
  callVolume: number
  cabinPresenceVolume: number
  musicVolume: number

  noiseSuppression: 'off' | 'normal' | 'strong'
  /** Gain from 0 to 3. */
  cabinMicGain: number
  cabinAutoGainControl: boolean
  cabinEchoCancellation: boolean
  cabinVoiceThresholdAuto: boolean
  cabinVoiceThresholdDb: number
  cabinMicMuted: boolean
  cabinListenOnly: boolean
  cabinPtt: boolean
  cabinHideVideo: boolean
  cabinPeople: Record<string, CabinPerson>

  enterToSend: boolean
  /** The same where the keyboard is on the screen. */
  enterSendsOnPhone: boolean
  /** Own colour in rooms; empty for one derived from the nick. */
  nickColor: string

  /** Always true. */
  omemoEnabled: boolean
  omemoBlindTrust: boolean
  omemoDeviceTrust: Record<string, string>

  xmppDomain: string
  xmppWsUrl: string
  turnHost: string
  /** Plain in memory, encrypted wherever it is stored. */
  telegramBotToken: string

  radarEnabled: boolean
  geoMapTiles: boolean
  linkOpen: boolean
  /** Bare JIDs that may not reach this computer. */
  linkDeny: string[]
}

export const SETTINGS_DEFAULTS: Settings = {
  appLook: 'space',
  look: defaultLook(),
  motion: 'full',
  tre: ASSISTANT_DEFAULTS,
  passportRelayUrl: '',
  audioInputId: 'default',
  audioOutputId: 'default',
  audioOutputExplicit: false,
  videoInputId: 'default',
  startMinimized: true,
  openAtLogin: true,
  closeToTray: true,
  disableHardwareAcceleration: false,
  showNotifications: true,
  soundOnMessage: true,
  systemSoundsEnabled: true,
  systemSoundVolume: 120,
  soundOnStart: true,
  messageSoundId: 'msg-tremzor-beep',
  callSoundId: 'call-telemetry',
  soundsPicked: false,
  volumesRaised: true,
  msgVolume: 85,
  ringVolume: 100,
  callVolume: 100,
  cabinPresenceVolume: 100,
  musicVolume: 100,
  noiseSuppression: 'normal',
  cabinMicGain: 1,
  cabinAutoGainControl: false,
  cabinEchoCancellation: true,
  cabinVoiceThresholdAuto: true,
  cabinVoiceThresholdDb: -48,
  cabinMicMuted: false,
  cabinListenOnly: false,
  cabinPtt: false,
  cabinHideVideo: false,
  cabinPeople: {},
  enterToSend: true,
  enterSendsOnPhone: false,
  nickColor: '',
  omemoEnabled: true,
  omemoBlindTrust: true,
  omemoDeviceTrust: {},
  xmppDomain: '',
  xmppWsUrl: '',
  turnHost: '',
  telegramBotToken: '',
  radarEnabled: true,
  geoMapTiles: false,
  linkOpen: true,
  linkDeny: [],
}
