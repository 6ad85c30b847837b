import type { MusicTrack, MusicWish } from '@/cabins/musicRoomSnapshot'
import { makeId } from '@/core/ids'
import { act, claimMusic, doubtHost, NO_HOST_TEXT } from '@/music/host/hostProtocol'
import { hasHost, isHost, musicHead, type MusicParty, type SongOnItsWay } from '@/music/host/musicParty'
import type { MusicAction } from '@/music/timeline/hostActions'
import { fitsMusicMessage } from '@/music/wire/encodeMusic'
import { MUSIC_QUEUE_LIMIT, type MusicCommand } from '@/music/wire/musicMessage'
import { musicLinkEntry } from '@/music/wire/trackAddress'

/* What members ask of the host, and what the host does about it. */

/** Of two presses in a row the host takes the first. */
const MUSIC_COMMAND_GAP_MS = 400
const COMMANDS_REMEMBERED = 64
/** "Previous" begins a song again that has played for longer. */
const RESTART_MS = 4000
const SONG_RETRY_MS = 3000
/** Longer than the server shows a host whose page died. */
const SONG_TRIES = 40

const NO_PLACE_TEXT = 'Сначала войдите в каюту'
const FULL_TEXT = `В очереди уже ${MUSIC_QUEUE_LIMIT} треков`

const isNewMusicCommand = (
  seen: readonly string[],
  lastAt: number,
  now: number,
  id: string,
  gap = MUSIC_COMMAND_GAP_MS,
): boolean => id !== '' && !seen.includes(id) && now - lastAt >= gap

type Request = Omit<MusicCommand, 'id' | 'by'>

function sendCommand({ world }: MusicParty, request: Request, id = makeId('mc')): Promise<void> {
  const by = world.me()
  if (!by) return Promise.reject(new Error(NO_PLACE_TEXT))
  return world.send({ kind: 'cmd', cmd: { ...request, id, by } })
}

// At the host

const withoutSong = ({ state }: MusicParty, id: string): MusicAction => ({
  kind: 'queue',
  queue: (state?.queue ?? []).filter((song) => song.id !== id),
})

const holds = ({ state }: MusicParty, id: string): boolean => state?.queue.some((song) => song.id === id) ?? false

/** Puts a song at the end of the queue. In silence it starts. */
function append(party: MusicParty, track: MusicTrack): Promise<void> {
  const { state } = party
  if (!state || holds(party, track.id)) return Promise.resolve()
  const queue = [...state.queue, track]
  if (queue.length > MUSIC_QUEUE_LIMIT || !fitsMusicMessage({ ...state, queue, wishes: [] }))
    return Promise.reject(new Error(FULL_TEXT))
  const isSilent = (musicHead(party)?.index ?? -1) < 0
  return act(party, { kind: 'queue', queue }, ...(isSilent ? [{ kind: 'play', index: queue.length - 1 } as const] : []))
}

const addWish = (party: MusicParty, wish: MusicWish): Promise<void> =>
  act(party, { kind: 'wishes', wishes: [...(party.state?.wishes ?? []), wish] })

const hasWish = ({ state }: MusicParty, id: string) => state?.wishes.some((wish) => wish.id === id) ?? false

function apply(party: MusicParty, from: string, { op, pos, index, trackId, track }: MusicCommand): Promise<void> {
  switch (op) {
    case 'pause':
    case 'resume':
    case 'stop':
      return act(party, { kind: op })
    case 'seek':
      return act(party, { kind: 'seek', positionMs: pos ?? 0 })
    case 'play':
      return act(party, { kind: 'play', index: index ?? 0 })
    case 'drop':
      return trackId ? act(party, withoutSong(party, trackId)) : Promise.resolve()
    case 'add':
      // Under whose name a song stands is not for the sender to say.
      return track ? append(party, { ...track, by: from }) : Promise.resolve()
    default:
      return Promise.resolve()
  }
}

export function hearCommand(party: MusicParty, from: string, command: MusicCommand): void {
  if (!isHost(party)) return
  const now = party.world.now()
  const isSong = command.op === 'add'
  // A second song in the same moment is no second press.
  if (!isNewMusicCommand(party.seenCommands, party.commandAt, now, command.id, isSong ? -Infinity : undefined)) return
  party.seenCommands = [...party.seenCommands, command.id].slice(-COMMANDS_REMEMBERED)
  if (!isSong) party.commandAt = now
  apply(party, from, command).catch(() => {}) // the heartbeat repeats what wasn't told, and a full queue stays full
}

export function hearWish(party: MusicParty, from: string, given: MusicWish): void {
  const { state, world } = party
  if (!state || hasWish(party, given.id)) return
  const wish = { ...given, by: from }
  if (isHost(party)) return void addWish(party, wish).catch(() => {})
  party.state = { ...state, wishes: [...state.wishes, wish] } // until the host tells his list
  world.changed()
}

// For the user

/** The host acts, everybody else asks him to. */
function steer(party: MusicParty, action: MusicAction, request: Request): Promise<void> {
  if (isHost(party)) return act(party, action)
  if (!hasHost(party)) return Promise.reject(new Error(NO_HOST_TEXT))
  doubtHost(party)
  return sendCommand(party, request)
}

export const playSong = (party: MusicParty, index: number): Promise<void> =>
  steer(party, { kind: 'play', index }, { op: 'play', index })
export const pauseMusic = (party: MusicParty): Promise<void> => steer(party, { kind: 'pause' }, { op: 'pause' })
export const resumeMusic = (party: MusicParty): Promise<void> => steer(party, { kind: 'resume' }, { op: 'resume' })
export const stopMusic = (party: MusicParty): Promise<void> => steer(party, { kind: 'stop' }, { op: 'stop' })
export const seekMusic = (party: MusicParty, positionMs: number): Promise<void> =>
  steer(party, { kind: 'seek', positionMs }, { op: 'seek', pos: positionMs })

export function nextSong(party: MusicParty): Promise<void> {
  const { state } = party
  if (!state) return Promise.resolve()
  const head = musicHead(party)?.index ?? -1
  const next = (head < 0 ? state.cur : head) + 1
  return state.queue[next] ? playSong(party, next) : stopMusic(party)
}

export function previousSong(party: MusicParty): Promise<void> {
  const { state } = party
  const head = musicHead(party)
  if (!state || !head) return Promise.resolve()
  if (head.index >= 0 && head.positionMs > RESTART_MS) return playSong(party, head.index)
  const previous = Math.max(0, (head.index < 0 ? state.cur : head.index) - 1)
  return state.queue.length > 0 ? playSong(party, previous) : Promise.resolve()
}

export const removeSong = (party: MusicParty, id: string): Promise<void> =>
  party.state ? steer(party, withoutSong(party, id), { op: 'drop', trackId: id }) : Promise.resolve()

export function moveSong(party: MusicParty, id: string, step: -1 | 1): Promise<void> {
  const queue = [...(party.state?.queue ?? [])]
  const index = queue.findIndex((song) => song.id === id)
  const [song, neighbour] = [queue[index], queue[index + step]]
  if (!song || !neighbour) return Promise.resolve()
  queue[index] = neighbour
  queue[index + step] = song
  return act(party, { kind: 'queue', queue })
}

export const removeWish = (party: MusicParty, id: string): Promise<void> =>
  party.state
    ? act(party, { kind: 'wishes', wishes: party.state.wishes.filter((wish) => wish.id !== id) })
    : Promise.resolve()

export async function proposeSong(party: MusicParty, url: string, title: string): Promise<void> {
  const { world } = party
  const by = world.me()
  if (!by) throw new Error(NO_PLACE_TEXT)
  const entry = musicLinkEntry(url, title)
  if ('error' in entry) throw new Error(entry.error)
  const wish = { id: makeId('w'), ...entry, by, ts: world.now() }
  if (isHost(party)) return addWish(party, wish)
  await world.send({ kind: 'wish', wish })
  hearWish(party, by, wish)
}

// Songs on their way to the queue

/** Settles when the song is in the queue, whoever hosts by then. Without a host the user becomes it. */
export function queueSong(party: MusicParty, track: MusicTrack): Promise<void> {
  return new Promise((resolve, reject) => {
    bring(party, track, true, (error) => (error ? reject(error) : resolve()))
    followSongs(party)
  })
}

/** Songs of a queue that lost against another one. */
export function passOn(party: MusicParty, songs: readonly MusicTrack[]): void {
  for (const song of songs) bring(party, song, false, () => {})
  followSongs(party)
}

function bring({ songs }: MusicParty, track: MusicTrack, mayClaim: boolean, settle: SongOnItsWay['settle']): void {
  songs.set(track.id, { track, id: makeId('mc'), mayClaim, tries: 0, triedAt: Number.NEGATIVE_INFINITY, settle })
}

/** Once a second, and after each change. */
export function followSongs(party: MusicParty): void {
  for (const song of party.songs.values()) followSong(party, song)
}

function followSong(party: MusicParty, song: SongOnItsWay): void {
  const { state, songs, world, isTold } = party
  const { track } = song
  const settle = (error?: Error) => {
    if (songs.get(track.id) === song) songs.delete(track.id)
    song.settle(error)
  }
  if (isTold && holds(party, track.id)) return settle()
  if (isHost(party)) {
    songs.delete(track.id) // before the queue changes, which comes back here
    return void append(party, track).then(
      () => settle(),
      (error: Error) => {
        const again = songs.get(track.id)
        if (again) again.settle = song.settle // somebody else hosts by now, and it is on its way to him
        else settle(holds(party, track.id) ? undefined : error) // what wasn't told yet is in the queue all the same
      },
    )
  }
  if (isTold && hasHost(party) && (state?.queue.length ?? 0) >= MUSIC_QUEUE_LIMIT) return settle(new Error(FULL_TEXT))
  const now = world.now()
  if (party.isCutOff || now - song.triedAt < SONG_RETRY_MS) return
  if (song.tries >= SONG_TRIES) return settle(new Error('Ведущий не принял песню. Добавьте её ещё раз.'))
  song.triedAt = now
  song.tries++
  if (hasHost(party)) sendCommand(party, { op: 'add', track }, song.id).catch(() => {})
  else if (song.mayClaim) claimMusic(party).catch(() => {}) // as host it goes on above
}

export function dropSongs({ songs }: MusicParty, error: Error): void {
  const waiting = [...songs.values()]
  songs.clear()
  for (const { settle } of waiting) settle(error)
}
