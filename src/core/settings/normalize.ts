import { isRecord, recordOf } from '@/core/json'
import { ASSISTANT_DEFAULTS, ASSISTANT_VOICES, type AssistantSettings } from '@/core/settings/assistantSettings'
import { type CabinPerson, type Settings, SETTINGS_DEFAULTS } from '@/core/settings/defaults'
import {
  defaultLook,
  type Look,
  LOOK_BACKDROPS,
  LOOK_FONTS,
  LOOK_PALETTES,
  type MotionMode,
  type Palette,
} from '@/core/theme/palettes'

export const SYSTEM_SOUND_VOLUME_MAX = 200
const VOICE_THRESHOLD_MIN_DB = -80
const VOICE_THRESHOLD_MAX_DB = -10

/** A number held within its bounds, or the fallback for anything else. */
function within(value: unknown, min: number, max: number, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : fallback
}

const wholeWithin = (value: unknown, min: number, max: number, fallback: number) =>
  Math.round(within(value, min, max, fallback))

export const normalizePercent = (value: unknown, fallback: number) => wholeWithin(value, 0, 100, fallback)

export const normalizeSystemSoundVolume = (value: unknown) => wholeWithin(value, 0, SYSTEM_SOUND_VOLUME_MAX, 120)

export const normalizeCabinMicGain = (value: unknown) => within(value, 0, 3, 1)

export const normalizeVoiceThresholdDb = (value: unknown) =>
  wholeWithin(value, VOICE_THRESHOLD_MIN_DB, VOICE_THRESHOLD_MAX_DB, -48)

const normalizeNoiseSuppression = (value: unknown): Settings['noiseSuppression'] =>
  value === 'off' || value === 'strong' ? value : 'normal'

const normalizeMotion = (value: unknown): MotionMode => (value === 'light' || value === 'off' ? value : 'full')

/** The id that a stored value names, or the fallback when the table doesn't have it. */
function knownId<T extends string>(table: readonly { id: T }[], value: unknown, fallback: T): T {
  return table.find(({ id }) => id === value)?.id ?? fallback
}

function normalizePalette(value: unknown, defaults: Palette): Palette {
  const stored = recordOf(value)
  const colour = (text: unknown, fallback: string) =>
    typeof text === 'string' && /^#[\da-f]{6}$/i.test(text) ? text.toLowerCase() : fallback
  return {
    primary: colour(stored.primary, defaults.primary),
    secondary: colour(stored.secondary, defaults.secondary),
    background: colour(stored.background, defaults.background),
    gradient: typeof stored.gradient === 'boolean' ? stored.gradient : defaults.gradient,
    angle: within(stored.angle, 0, 360, defaults.angle),
    glow: within(stored.glow, 0, 60, defaults.glow),
    font: knownId(LOOK_FONTS, stored.font, defaults.font),
  }
}

function normalizeLook(stored: unknown): Look {
  const look = defaultLook()
  if (!isRecord(stored)) return look
  const palettes = recordOf(stored.palettes)
  // The telescope has had two ids.
  const backdrop = stored.backdrop === 'orbiscope' ? 'hubble' : stored.backdrop
  return {
    selected: knownId(LOOK_PALETTES, stored.selected, look.selected),
    backdrop: knownId(LOOK_BACKDROPS, backdrop, look.backdrop),
    palettes: Object.fromEntries(
      LOOK_PALETTES.map(({ id }) => [id, normalizePalette(palettes[id], look.palettes[id])]),
    ) as Look['palettes'],
  }
}

function normalizeAssistantSettings(stored: unknown): AssistantSettings {
  if (!isRecord(stored)) return ASSISTANT_DEFAULTS
  return {
    enabled: stored.enabled !== false,
    volume: normalizePercent(stored.volume, ASSISTANT_DEFAULTS.volume),
    voice: knownId(ASSISTANT_VOICES, stored.voice, ASSISTANT_DEFAULTS.voice),
    desktopEnabled: stored.desktopEnabled === true,
    desktopCorner: stored.desktopCorner === 'left' ? 'left' : 'right',
  }
}

/** Keeps only people who differ from the default, among the 300 added last. */
function normalizeCabinPeople(value: unknown): Record<string, CabinPerson> {
  const people: [string, CabinPerson][] = []
  for (const [key, stored] of Object.entries(recordOf(value)).slice(-300)) {
    if (!key || !isRecord(stored)) continue
    const person = { volume: within(stored.volume, 0, 3, 1), muted: stored.muted === true }
    if (person.volume !== 1 || person.muted) people.push([key, person])
  }
  return Object.fromEntries(people)
}

const onUnlessFalse = (value: unknown) => value !== false
const offUnlessTrue = (value: unknown) => value === true

/** Only the texts of a list. */
export const textList = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : []

const RULES: { [K in keyof Settings]?: (value: unknown) => Settings[K] } = {
  appLook: (value) => (typeof value === 'string' && value) || 'space',
  look: normalizeLook,
  motion: normalizeMotion,
  tre: normalizeAssistantSettings,
  audioOutputExplicit: offUnlessTrue,
  systemSoundsEnabled: onUnlessFalse,
  systemSoundVolume: normalizeSystemSoundVolume,
  noiseSuppression: normalizeNoiseSuppression,
  cabinMicGain: normalizeCabinMicGain,
  cabinAutoGainControl: offUnlessTrue,
  cabinEchoCancellation: onUnlessFalse,
  cabinVoiceThresholdAuto: onUnlessFalse,
  cabinVoiceThresholdDb: normalizeVoiceThresholdDb,
  cabinMicMuted: offUnlessTrue,
  cabinListenOnly: offUnlessTrue,
  cabinPtt: offUnlessTrue,
  cabinHideVideo: offUnlessTrue,
  cabinPeople: normalizeCabinPeople,
  omemoEnabled: () => true,
  omemoDeviceTrust: (value) => recordOf(value) as Record<string, string>,
  radarEnabled: onUnlessFalse,
  geoMapTiles: offUnlessTrue,
  linkOpen: onUnlessFalse,
  linkDeny: textList,
}

/** A setting without a rule of its own is taken as it stands when it has the type of its default. */
export function normalizeSetting<K extends keyof Settings>(key: K, value: unknown): Settings[K] {
  const rule = RULES[key]
  if (rule) return rule(value)
  return typeof value === typeof SETTINGS_DEFAULTS[key] ? (value as Settings[K]) : SETTINGS_DEFAULTS[key]
}

/** The settings in any record, and nothing else of it. */
export function normalizeSettings(record: Partial<Record<keyof Settings, unknown>>): Settings {
  const keys = Object.keys(SETTINGS_DEFAULTS) as (keyof Settings)[]
  return Object.fromEntries(keys.map((key) => [key, normalizeSetting(key, record[key])])) as unknown as Settings
}
