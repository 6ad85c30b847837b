import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { TRESIC_SINK_NICK } from '@/cabins/tresicStatus'
import { useSettings } from '@/core/settings/settingsStore'
import { musicPlayer } from '@/music/player/musicPlayer'

const clampMusicVolume = (level: number) => (Number.isFinite(level) ? Math.min(1, Math.max(0, level)) : 1)

/** How loud the user wants the music, from 0 to 1. */
export const musicVolume = (): number => clampMusicVolume(useSettings.getState().musicVolume / 100)

export const setMusicVolume = (level: number): void =>
  useSettings.getState().patch({ musicVolume: Math.round(clampMusicVolume(level) * 100) })

/** For the songs, and for what a member's computer plays. */
export function applyMusicVolume(): void {
  const volume = musicVolume()
  musicPlayer.setVolume(volume)
  cabinVoiceMixer.setUserPrefs(TRESIC_SINK_NICK, { volume, muted: false })
}
