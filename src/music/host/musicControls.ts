import type { MusicTrack } from '@/cabins/musicRoomSnapshot'
import { handOver, requestHandover, respondToHandover } from '@/music/host/handoverRequests'
import { claimMusic } from '@/music/host/hostProtocol'
import {
  moveSong,
  nextSong,
  pauseMusic,
  playSong,
  previousSong,
  proposeSong,
  queueSong,
  removeSong,
  removeWish,
  resumeMusic,
  seekMusic,
  stopMusic,
} from '@/music/host/memberCommands'
import type { MusicParty } from '@/music/host/musicParty'
import { unlockMusicContext } from '@/music/player/musicContext'
import { cabinContext } from '@/music/session/cabinContext'

/** Of the cabin that carries the music now. */
function party(): MusicParty {
  return cabinContext().music.party
}

/** What the user can do with the shared music. Everything rejects with a text for him. */
export const musicControls = {
  /** Makes him the host when nobody else is. */
  async claim(): Promise<void> {
    const { music, check } = cabinContext()
    await unlockMusicContext()
    check()
    await claimMusic(music.party)
  },
  play: async (index: number): Promise<void> => playSong(party(), index),
  pause: async (): Promise<void> => pauseMusic(party()),
  resume: async (): Promise<void> => resumeMusic(party()),
  seek: async (positionMs: number): Promise<void> => seekMusic(party(), positionMs),
  stop: async (): Promise<void> => stopMusic(party()),
  next: async (): Promise<void> => nextSong(party()),
  previous: async (): Promise<void> => previousSong(party()),
  removeTrack: async (id: string): Promise<void> => removeSong(party(), id),
  moveTrack: async (id: string, step: -1 | 1): Promise<void> => moveSong(party(), id, step),
  /** Settles once the song is in the queue, whoever hosts by then; without a host the user becomes it. */
  addTrack: async (track: MusicTrack): Promise<void> => queueSong(party(), track),
  propose: async (url: string, title: string): Promise<void> => proposeSong(party(), url, title),
  removeWish: async (id: string): Promise<void> => removeWish(party(), id),
  handOver: async (nick: string, identity?: string): Promise<void> => handOver(party(), nick, identity),
  requestHandover: async (): Promise<void> => requestHandover(party()),
  respondToHandover: async (nick: string, accept: boolean): Promise<void> => respondToHandover(party(), nick, accept),
}
