import type { MusicState } from '@/cabins/musicRoomSnapshot'
import { log } from '@/core/log/logger'
import { setFields } from '@/core/setFields'
import { musicHeirs, pickMusicHost } from '@/music/host/hostChoice'
import { hasHost, hearState, isHost, isMusicPlaying, musicHead, type MusicParty } from '@/music/host/musicParty'
import { applyMusicAction, emptyMusicState, type MusicAction } from '@/music/timeline/hostActions'
import { fitsMusicMessage } from '@/music/wire/encodeMusic'
import { MAX_REVISION, MUSIC_WISH_LIMIT, nextRevision } from '@/music/wire/musicMessage'

/*
 * Who hosts the music of a room. One member changes the queue and tells it to all, with a revision that only grows.
 * When two believe to host, the higher revision wins; so it ends with one host, whatever got lost on the way.
 */

const MUSIC_HEARTBEAT_MS = 20_000
/** After a state, or a question for it, that didn't get out. */
const RETELL_MS = 3000
const REMIND_MS = 1000
const ANSWER_MS = 1500
/** A host that says nothing for so long, though it should, isn't there any more. */
const OWED_STATE_MS = 10_000
/** How long everybody in the order has to take the music over. */
const HEIR_MS = 6000
/** Songs that came this recently follow the queue to another host. */
const RECENT_SONG_MS = 60_000

export const NO_HOST_TEXT = 'Сначала включите TREsic'
const HOSTED_TEXT = 'TREsic сейчас ведёт другой – попросите передать'

/** Nothing that was said to the host before, or about his clock, counts for another one. */
function forgetHost(party: MusicParty): void {
  setFields(party, { samples: [], clock: null })
  forgetHandovers(party)
}

function forgetHandovers(party: MusicParty): void {
  setFields(party, { handing: undefined, requests: new Map(), request: undefined, feedback: '' })
}

function letGo(party: MusicParty): void {
  forgetHost(party)
  setFields(party, { state: null, heard: null })
  party.world.changed()
}

function adopt(party: MusicParty, state: MusicState): void {
  if (party.state?.dj !== state.dj) forgetHost(party)
  const now = party.world.now()
  setFields(party, { state, stateAt: now, isTold: true, owedSince: undefined, deadHost: '', doubtAt: undefined })
  if (isHost(party)) party.mustAsk = false
  hearState(party)
  party.world.changed()
}

/** Somebody else hosts now. His own state is still to come. */
function follow(party: MusicParty, dj: string, rev: number): void {
  const { world, heard } = party
  const now = world.now()
  forgetHost(party)
  party.state = { ...(party.state ?? emptyMusicState(dj, rev, now)), rev, dj }
  setFields(party, { stateAt: dj ? now : 0, isTold: false, owedSince: dj ? now : undefined })
  if (!dj && heard) party.heard = { ...heard, stoppedAt: now }
  world.changed()
}

/** Tells everybody the newest state: one message at a time, and none that is old by then. */
export function tellState(party: MusicParty): Promise<void> {
  const telling = (party.telling ??= {})
  telling.next ??= (telling.running ?? Promise.resolve()).then(() => {
    telling.next = undefined
    const told = tellNow(party)
    telling.running = told.catch(() => {})
    return told
  })
  return telling.next
}

async function tellNow(party: MusicParty): Promise<void> {
  const { state, world } = party
  if (!state || !isHost(party)) return
  party.tellAt = world.now() + MUSIC_HEARTBEAT_MS
  try {
    await world.send({ kind: 'state', state }, { isWanted: () => isHost(party) })
  } catch (error) {
    party.tellAt = world.now() + RETELL_MS
    throw error
  }
}

/** For what the next heartbeat repeats anyway. */
const tellLater = (party: MusicParty): void => void tellState(party).catch(() => {})

/** The oldest wishes make room when the queue grows too long for one message. */
function trimmed(state: MusicState): MusicState {
  let { wishes } = state
  if (wishes.length > MUSIC_WISH_LIMIT) wishes = wishes.slice(-MUSIC_WISH_LIMIT)
  while (wishes.length > 0 && !fitsMusicMessage({ ...state, wishes })) wishes = wishes.slice(1)
  return wishes === state.wishes ? state : { ...state, wishes }
}

/** What the host does to the queue, in one step for everybody. */
export function act(party: MusicParty, ...actions: MusicAction[]): Promise<void> {
  const { state, world, arrivals } = party
  if (!state || !isHost(party)) return Promise.reject(new Error(NO_HOST_TEXT))
  const now = world.now()
  const next = trimmed(actions.reduce((before, action) => applyMusicAction(before, now, action), state))
  for (const { id } of next.queue) if (!state.queue.some((song) => song.id === id)) arrivals.set(id, now)
  adopt(party, next)
  return tellState(party)
}

/** Makes this member the host, when nobody else is. The music goes on where it is. */
export function claimMusic(party: MusicParty): Promise<void> {
  party.claiming ??= claim(party).finally(() => (party.claiming = undefined))
  return party.claiming
}

/** The queue as this member takes it over. */
function takenOver(party: MusicParty, rev: number): MusicState {
  const { state, world } = party
  const [me, now] = [world.me(), world.now()]
  const head = musicHead(party, now) // a busy page may be held up between two looks at the clock
  if (!state || !head) return emptyMusicState(me, rev, now)
  const { index: cur, positionMs } = head
  return { ...state, rev, dj: me, t0: now, cur, pos: Math.max(0, positionMs), paused: cur >= 0 && state.paused }
}

/** Whoever has just come may be about to hear what plays. */
async function awaitAnswer(party: MusicParty): Promise<void> {
  const { world } = party
  const isOpen = () => !party.state && !party.hasEnded && world.now() - party.askedAt < ANSWER_MS
  while (isOpen() && world.listeners().length > 0) await new Promise<void>((resolve) => world.later(resolve, 100))
}

async function claim(party: MusicParty): Promise<void> {
  const { world } = party
  await awaitAnswer(party)
  if (isHost(party)) return
  if (hasHost(party)) throw new Error(HOSTED_TEXT)
  if (!world.me()) throw new Error('Сначала войдите в каюту')
  const state = takenOver(party, nextRevision(party.state?.rev ?? 0))
  const isOvertaken = (by: number) => hasHost(party) && (party.state?.rev ?? 0) >= state.rev + by
  await world.send({ kind: 'claim', rev: state.rev }, { isWanted: () => !isOvertaken(0) })
  if (isHost(party)) return
  // Who claimed in the same moment has the same revision: then both go on, and `meetHost` settles it.
  if (isOvertaken(1)) throw new Error(HOSTED_TEXT)
  // Perhaps another new host knows none of these songs: its page may have just started.
  for (const { id } of state.queue) party.arrivals.set(id, world.now())
  adopt(party, state)
  await tellState(party)
}

/**
 * The host is gone: whoever is first in the order takes his place. Who has come since knows nothing of this music, and
 * lets it go: then the next one takes it.
 */
function inherit(party: MusicParty): void {
  const { state, world, deadHost, claiming } = party
  if (!state?.dj || party.isCutOff || hasHost(party)) {
    party.orphanedAt = undefined
    return
  }
  const now = world.now()
  party.orphanedAt ??= now
  const heirs = musicHeirs(world.seats(), [deadHost])
  const turn = Math.floor((now - party.orphanedAt) / HEIR_MS)
  if (!world.isInVoice()) {
    // A listener whom nobody in voice takes it from hears the song to its end.
    if (turn >= heirs.length && !isMusicPlaying(party)) letGo(party)
    return
  }
  const isMine = heirs.slice(0, turn + 1).includes(world.me())
  if (isMine && !claiming) claimMusic(party).catch(() => {}) // again in a second
}

/** The named host can't act: its page is a new one, or hangs. It counts again with the next state that we accept. */
function giveUp(party: MusicParty): void {
  party.deadHost = party.state?.dj ?? ''
  party.owedSince = undefined
  inherit(party)
  party.world.changed()
}

/** Two hosts: one of them steps back. The answer: the songs that the other one may not have. */
function meetHost(party: MusicParty, from: string, theirs: MusicState): MusicState['queue'] {
  const { state: ours, world, arrivals } = party
  const now = world.now()
  if (!ours) return []
  if (theirs.rev > ours.rev) {
    const isRecent = (id: string) => now - (arrivals.get(id) ?? Number.NEGATIVE_INFINITY) <= RECENT_SONG_MS
    adopt(party, theirs)
    return ours.queue.filter(({ id }) => isRecent(id) && !theirs.queue.some((song) => song.id === id))
  }
  if (theirs.rev === ours.rev) {
    if (world.me() > from) return []
    adopt(party, { ...ours, rev: nextRevision(ours.rev) })
    tellLater(party)
  } else if (now - party.remindedAt >= REMIND_MS) {
    party.remindedAt = now
    tellLater(party)
  }
  return []
}

/** The answer: songs of ours that the new host may not have. */
export function hearTheirState(party: MusicParty, from: string, theirs: MusicState): MusicState['queue'] {
  const { state: ours } = party
  if (theirs.dj !== from) {
    log.warn('music', 'state from non-dj ignored', { nick: from, dj: theirs.dj })
    return []
  }
  if (isHost(party)) return meetHost(party, from, theirs)
  const isSameHost = theirs.dj === ours?.dj
  const isNext = !ours || theirs.rev > ours.rev || (isSameHost && [theirs.rev, MAX_REVISION].includes(ours.rev))
  if (isNext || !hasHost(party)) adopt(party, theirs)
  return []
}

export function hearClaim(party: MusicParty, from: string, rev: number): void {
  const { state } = party
  if (isHost(party)) return
  if (!state || rev > state.rev || !hasHost(party)) follow(party, from, rev)
  else if (from === state.dj) giveUp(party)
}

export function hearStateRequest(party: MusicParty, from: string): void {
  if (isHost(party)) tellLater(party)
  else if (from === party.state?.dj) giveUp(party)
  else if (party.state?.dj) party.owedSince ??= party.world.now() // we hear the answer too
}

export function hearHandover(party: MusicParty, from: string, to: string, rev: number): void {
  const { state, world } = party
  if (!state || from !== state.dj) return
  party.deadHost = '' // whoever hands on knows better
  if (!to || to !== world.me()) follow(party, to, Math.max(state.rev, rev))
  else if (world.isInVoice()) {
    adopt(party, takenOver(party, rev))
    tellLater(party)
  } else {
    // Another device of ours took it, and we can't hear ourselves.
    letGo(party)
  }
}

/** Passes the music on; nobody is a possible successor too. */
export async function handMusicTo(party: MusicParty, to: string, isWanted = () => true): Promise<void> {
  const { state, world } = party
  if (!state || !isHost(party)) return
  const rev = nextRevision(state.rev)
  await world.send({ kind: 'handover', to, rev }, { isWanted: () => isHost(party) && isWanted() })
  if (isHost(party)) follow(party, to, rev)
}

/** Who would host after this member; empty when nobody could. */
export const successorOf = ({ world }: MusicParty): string => pickMusicHost(world.seats(), [world.me()]) ?? ''

/** Asks the room what plays, once somebody is there who could know. */
export function askForState(party: MusicParty): Promise<void> {
  const { world, state, asked } = party
  const people = world.listeners()
  const isNew = party.mustAsk || (!state && people.some((person) => !asked.has(person)))
  if (party.asking || !isNew || people.length === 0 || party.isCutOff || isHost(party))
    return party.asking ?? Promise.resolve()
  party.askedAt = world.now()
  const ask = async () => {
    try {
      await world.send({ kind: 'state-req' }, { isWanted: () => !isHost(party) })
      setFields(party, { mustAsk: false, asked: new Set(people) })
      if (party.state?.dj && !isHost(party)) party.owedSince ??= world.now()
    } catch (error) {
      log.info('music', 'encrypted state request deferred', error)
    } finally {
      party.asking = undefined
    }
  }
  party.asking = ask()
  return party.asking
}

/** A host who is there answers a press with a new state. One who isn't is asked for it, and then given up. */
export const doubtHost = (party: MusicParty): void => void (party.doubtAt ??= party.world.now() + RETELL_MS)

/** Once a second. */
export function watchHost(party: MusicParty): void {
  const { world, owedSince, tellAt, doubtAt } = party
  if (party.isCutOff) return
  const now = world.now()
  if (doubtAt !== undefined && now >= doubtAt) setFields(party, { doubtAt: undefined, mustAsk: true })
  if (party.mustAsk && now - party.askedAt >= RETELL_MS) void askForState(party)
  if (isHost(party)) {
    if (now >= tellAt) tellLater(party)
  } else if (owedSince !== undefined && now - owedSince >= OWED_STATE_MS) giveUp(party)
  else inherit(party)
}

export function loseLine(party: MusicParty): void {
  party.isCutOff = true
  setFields(party, { owedSince: undefined, doubtAt: undefined })
  forgetHandovers(party)
}

/** The user is in the room again. Who is in voice shows only later: until then the host counts as there. */
export async function regainLine(party: MusicParty): Promise<void> {
  const { world, state } = party
  party.isCutOff = false
  if (state?.dj) party.stateAt = world.now()
  party.mustAsk = !isHost(party)
  if (!isHost(party)) return askForState(party)
  // The room may not know him yet; it is told again soon.
  await tellState(party).catch((error: unknown) => log.info('music', 'encrypted state broadcast deferred', error))
}
