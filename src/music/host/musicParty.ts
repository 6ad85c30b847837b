import type { MusicClock, MusicState, MusicTrack, TimelinePosition } from '@/cabins/musicRoomSnapshot'
import type { ClockSample } from '@/music/clock/clockEstimate'
import { type HostSeat, isMusicHostPresent } from '@/music/host/hostChoice'
import { musicPositionAt } from '@/music/timeline/positionAt'
import { type MusicPlan, planMusic, SILENCE } from '@/music/timeline/schedule'
import { isServiceTrack } from '@/music/wire/trackAddress'
import type { MusicMessage } from '@/music/wire/musicMessage'

const SILENT_MS = 2000

export interface SendOptions {
  /** A nick; without one it goes to everybody. */
  to?: string
  /** Goes to this device itself, not through the room. */
  direct?: string
  /** Asked when the message is encrypted: a no drops it, and the sending fails. */
  isWanted?: () => boolean
  /** Told in the moment when the message is written to the server connection. */
  onLeaving?: () => void
}

/** What surrounds a member of the music: his room, his server connection and his time. */
export interface MusicWorld {
  /** In ms; it never jumps. */
  now: () => number
  /** The answer calls it off. */
  later: (run: () => void, ms: number) => () => void
  /** The own nick; empty while the user has no place in the room. */
  me: () => string
  /** This device is the one of the user that is in voice: the music may come to it by itself. */
  isInVoice: () => boolean
  /** Everybody who is in voice. */
  voiceNicks: () => readonly string[]
  seats: () => readonly HostSeat[]
  /** The account or device behind somebody in voice. */
  identityOf: (nick: string) => string | undefined
  /** Whom a message reaches now. */
  listeners: () => readonly string[]
  /** Settles when the message has left. Rejects with a text for the user. */
  send: (message: MusicMessage, options?: SendOptions) => Promise<void>
  /** What sounds or shows may be different now. */
  changed: () => void
}

/** The queue that sounds, and the time that it goes by. The two belong together: they come from one host. */
interface HeardMusic {
  state: MusicState
  /** The host's clock minus ours. */
  offsetMs: number
  /** The last host left without a successor, at this time of ours. */
  stoppedAt?: number
}

/** A song that the host doesn't have yet. */
export interface SongOnItsWay {
  track: MusicTrack
  /** Of the command, the same at every try. */
  id: string
  /** Without a host the user becomes it. */
  mayClaim: boolean
  tries: number
  triedAt: number
  settle: (error?: Error) => void
}

/** Somebody who asks the host for the music. */
export interface HandoverRequest {
  id?: string
  identity: string
  expiresAt: number
  /** It came from the device itself, not through the room. */
  direct: boolean
  declined: boolean
  responding: boolean
}

/** The own request to the host. */
export interface OutgoingRequest {
  target: string
  identity: string
  id: string
  received: boolean
  /** When the next step is due; none while the request is on its way. */
  stepAt?: number
  repeated: boolean
}

/** One member's part in the music of a room. */
export interface MusicParty {
  readonly world: MusicWorld
  /** The newest that is known. */
  state: MusicState | null
  /** When its host was last heard of, by our time. */
  stateAt: number
  /** It is the host's own word; otherwise all that is known of him is that he hosts. */
  isTold: boolean
  heard: HeardMusic | null
  samples: readonly ClockSample[]
  clock: MusicClock | null
  /** A host who can't act, although he is in voice. */
  deadHost: string
  /** Since when it has no host, and somebody should take his place. */
  orphanedAt?: number | undefined
  /** Since when the host owes us a state. */
  owedSince?: number
  /** When to ask the host whether he is there, since he didn't answer a press. */
  doubtAt?: number | undefined
  /** The room still has to be asked for the music. */
  mustAsk: boolean
  asking?: Promise<void>
  askedAt: number
  asked: ReadonlySet<string>
  claiming?: Promise<void>
  /** The token of a handover that is being sent. */
  handing?: object
  telling?: { running?: Promise<void>; next?: Promise<void> }
  /** When the host repeats the state. */
  tellAt: number
  remindedAt: number
  /** When each song came into our own queue. */
  readonly arrivals: Map<string, number>
  seenCommands: readonly string[]
  commandAt: number
  readonly songs: Map<string, SongOnItsWay>
  requests: ReadonlyMap<string, HandoverRequest>
  request?: OutgoingRequest
  feedback: string
  /** The server connection is gone: nothing that we know of the others counts. */
  isCutOff: boolean
  hasEnded: boolean
}

export const newParty = (world: MusicWorld): MusicParty => ({
  world,
  state: null,
  stateAt: 0,
  isTold: false,
  heard: null,
  samples: [],
  clock: null,
  deadHost: '',
  mustAsk: true,
  askedAt: world.now(),
  asked: new Set(),
  tellAt: 0,
  remindedAt: Number.NEGATIVE_INFINITY,
  arrivals: new Map(),
  seenCommands: [],
  commandAt: Number.NEGATIVE_INFINITY,
  songs: new Map(),
  requests: new Map(),
  feedback: '',
  isCutOff: false,
  hasEnded: false,
})

export function isHost({ state, world }: MusicParty): boolean {
  const me = world.me()
  return me !== '' && state?.dj === me
}

export function hasHost(party: MusicParty): boolean {
  const { state, stateAt, deadHost, world } = party
  if (!state?.dj || (state.dj === deadHost && !isHost(party))) return false
  return isMusicHostPresent(state.dj, world.me(), world.voiceNicks(), stateAt ? world.now() - stateAt : Infinity)
}

/** He was asked for the music and hasn't answered yet, as others do at once. */
export const isHostSilent = ({ owedSince, world }: MusicParty): boolean =>
  owedSince !== undefined && world.now() - owedSince >= SILENT_MS

/** Where the music is, as an entry of the newest queue. */
export function musicHead({ state, heard, world }: MusicParty, now = world.now()): TimelinePosition | null {
  if (!state) return null
  if (!heard || state.paused) return musicPositionAt(state, now)
  const { stoppedAt, offsetMs } = heard
  const head = musicPositionAt(heard.state, (stoppedAt ?? now) + offsetMs)
  const playing = head.playing && stoppedAt === undefined
  const track = heard.state.queue[head.index]
  if (!track || heard.state.queue === state.queue) return { ...head, playing }
  const index = state.queue.findIndex(({ id }) => id === track.id)
  return index < 0 ? musicPositionAt(state, now) : { ...head, playing, index }
}

export function isMusicPlaying(party: MusicParty): boolean {
  const head = musicHead(party)
  return head !== null && head.index >= 0 && party.state?.paused === false
}

/** A smaller change of the host's clock moves nothing. */
const STEADY_MS = 4
/** From that many exchanges on the estimate is better than what we go by. */
const SETTLED_SAMPLES = 6

/**
 * By which clock to hear a host's state. The first answers of a host can be far off: as long as they allow it, the
 * music stays where it is.
 */
function offsetFor(state: MusicState, clock: MusicClock, heard: HeardMusic | null, now: number): number {
  const { offsetMs, rttMs, samples } = clock
  if (!heard) return offsetMs
  const tolerance = samples < SETTLED_SAMPLES ? Math.max(STEADY_MS, rttMs / 2) : STEADY_MS
  let kept = heard.offsetMs
  if (heard.state.dj !== state.dj) {
    const [before, after] = [musicPositionAt(heard.state, now + heard.offsetMs), musicPositionAt(state, now + offsetMs)]
    const isSame = heard.state.queue[before.index]?.id === state.queue[after.index]?.id
    if (!isSame || heard.stoppedAt !== undefined || state.paused) return offsetMs
    kept = after.startAt - (before.startAt - heard.offsetMs)
  }
  return Math.abs(kept - offsetMs) <= tolerance ? kept : offsetMs
}

/**
 * Takes over what should sound, once both the host's own state and an estimate of his clock are there. Until then the
 * music of the host before plays on, unless the new one says that it doesn't.
 */
export function hearState(party: MusicParty): void {
  const { state, clock, heard, isTold, world } = party
  if (!state || !isTold) return
  if (isHost(party)) party.heard = { state, offsetMs: 0 }
  else if (clock) party.heard = { state, offsetMs: offsetFor(state, clock, heard, world.now()) }
  else if (heard) {
    const sounding = heard.state.queue[musicPositionAt(heard.state, world.now() + heard.offsetMs).index]
    const goesOn = !state.paused && sounding !== undefined && state.queue[state.cur]?.id === sounding.id
    if (!goesOn) party.heard = null
  }
}

/** What the player has to do now. Until the host's clock is known it can fetch the song, but not start it. */
export function musicPlan({ heard, state, world }: MusicParty, room: string): MusicPlan {
  if (heard) return heard.stoppedAt === undefined ? planMusic(room, heard.state, heard.offsetMs, world.now()) : SILENCE
  const track = state?.dj ? state.queue[state.cur] : undefined
  return track && !isServiceTrack(track) ? { target: null, preload: track } : SILENCE
}
