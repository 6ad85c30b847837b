import type { DisplayAudioApps, DisplayAudioSelection, DisplaySource } from '@/core/platform/bridgeTypes'

export type ShareMode = 'motion' | 'detail' | 'custom'
export type ShareResolution = '720p' | '1080p' | 'source'

/** How a screen is to be shown. */
export interface ShareSettings {
  resolution: ShareResolution
  frameRate: number
  contentHint: 'motion' | 'detail'
  audio: boolean
}

/** What the screen picker hands back: the settings, and what is shown and heard. */
export interface ScreenShareChoice extends ShareSettings {
  audioInputId?: string
  audioSelection?: DisplayAudioSelection
  surface: 'monitor' | 'window'
  requireOwnAudioRestriction: true
  /** Without one the system lets the user choose. */
  sourceId?: string
}

export const FRAME_RATES = [5, 15, 30, 60]
export const MAX_AUDIO_APPS = 4

export function screenChoice(
  mode: ShareMode,
  high: boolean,
  resolution: ShareResolution,
  frameRate: number,
  soundOn: boolean,
  sound: boolean,
): ShareSettings {
  const audio = sound && soundOn
  if (mode === 'detail') return { resolution: high ? 'source' : '720p', frameRate: 5, contentHint: 'detail', audio }
  if (mode === 'custom') return { resolution, frameRate, contentHint: frameRate <= 15 ? 'detail' : 'motion', audio }
  return { resolution: high ? '1080p' : '720p', frameRate: 30, contentHint: 'motion', audio }
}

/** What the user chose to be heard beside the picture. */
export interface ShareSoundState {
  /** He wants the device's sound. */
  wanted: boolean
  /** It comes from an input of its own. */
  separate: boolean
  inputId: string
  /** Everything but this program, or only some programs. */
  mode: 'system' | 'apps'
  appTokens: readonly string[]
}

/** The shell's answer about programs with sound: "none" without such a shell, "loading" until it came. */
export type AudioApps = DisplayAudioApps | 'none' | 'loading'

const answered = (apps: AudioApps): DisplayAudioApps | undefined => (typeof apps === 'object' ? apps : undefined)

/** The shell can't tell programs apart, so its sound can't be had. */
export const perAppUnsupported = (apps: AudioApps, { separate }: ShareSoundState): boolean =>
  !separate && answered(apps)?.supported === false

export const isSoundOn = (apps: AudioApps, state: ShareSoundState): boolean =>
  state.wanted && !perAppUnsupported(apps, state)

/** Whether nothing about the sound is left to be chosen. */
export function isSoundReady(apps: AudioApps, state: ShareSoundState, offered: boolean): boolean {
  if (!offered || apps === 'none') return true
  if (state.separate) return state.inputId !== ''
  if (!answered(apps)?.supported) return false
  return state.mode === 'system' || (state.appTokens.length > 0 && state.appTokens.length <= MAX_AUDIO_APPS)
}

/** Where the chosen sound comes from, for the capture. */
export function soundSource(
  apps: AudioApps,
  { separate, inputId, mode, appTokens }: ShareSoundState,
): Pick<ScreenShareChoice, 'audioInputId' | 'audioSelection'> {
  if (separate) return { audioInputId: inputId }
  if (!answered(apps)?.supported) return {}
  return { audioSelection: mode === 'apps' ? { mode, appTokens: [...appTokens] } : { mode } }
}

/** Undefined while they load, null when the system asks the user itself. */
export type ShareSources = readonly DisplaySource[] | null | undefined

export type SourceKind = 'screen' | 'window'

export const sourcesOfKind = (sources: ShareSources, kind: SourceKind): readonly DisplaySource[] =>
  (sources ?? []).filter((source) => (source.kind ?? 'screen') === kind)

export const nativeExclusionBadge = (supported: boolean, loading: boolean): boolean => supported && !loading
