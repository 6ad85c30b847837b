import { bareJid, jidResource } from '@/core/jid'
import { setFields } from '@/core/setFields'
import { handMusicTo } from '@/music/host/hostProtocol'
import { type HandoverRequest, hasHost, isHost, type MusicParty, type OutgoingRequest } from '@/music/host/musicParty'

/* Somebody asks the host for the music; the host gives it or declines. */

const HANDOVER_REQUEST_TTL_MS = 60_000
const HANDOVER_DELIVERY_WAIT_MS = 3000
const HANDOVER_CONFIRM_WAIT_MS = 9000
const HANDOVER_REQUESTS_MAX = 10

/** How a private message came. */
export interface PrivateWay {
  /** The account behind it, as its encryption proves. */
  peer: string | null
  /** From the device itself, not through the room. */
  direct: boolean
}

/** Hands the music to somebody in voice. `identity`: only if it is still this one behind the nick. */
export async function handOver(
  party: MusicParty,
  nick: string,
  identity?: string,
  isWanted = () => true,
): Promise<void> {
  const { world } = party
  if (!isHost(party)) throw new Error('Управление TREsic уже у другого участника.')
  const person = world.identityOf(nick)
  if (!person || nick === world.me() || (identity && identity !== person))
    throw new Error('Участник больше не в голосе каюты.')
  if (party.handing) throw new Error('Управление TREsic уже передаётся.')
  const handing = (party.handing = {})
  try {
    await handMusicTo(party, nick, () => party.handing === handing && world.identityOf(nick) === person && isWanted())
  } finally {
    if (party.handing === handing) party.handing = undefined
  }
}

// At the host

function isOpen({ world, requests }: MusicParty, nick: string, request: HandoverRequest): boolean {
  return (
    requests.get(nick) === request && request.expiresAt > world.now() && world.identityOf(nick) === request.identity
  )
}

/** Whether any request went. */
function prune(party: MusicParty): boolean {
  const kept = new Map([...party.requests].filter(([nick, request]) => isOpen(party, nick, request)))
  if (kept.size === party.requests.size) return false
  party.requests = kept
  return true
}

async function answer(
  party: MusicParty,
  nick: string,
  request: HandoverRequest,
  word: 'received' | 'declined',
): Promise<void> {
  const { id, direct, identity } = request
  if (!id) return
  await party.world.send(
    { kind: 'handover-answer', id, answer: word },
    { to: nick, ...(direct && { direct: identity }), isWanted: () => isHost(party) && isOpen(party, nick, request) },
  )
}

export function hearHandoverRequest(party: MusicParty, from: string, id: string | undefined, way: PrivateWay): void {
  const { world } = party
  if (!isHost(party)) return
  prune(party)
  const identity = world.identityOf(from)
  if (!identity || bareJid(identity) !== way.peer) return
  const known = party.requests.get(from)
  if (known && known.id === id) {
    known.direct ||= way.direct
    answer(party, from, known, known.declined ? 'declined' : 'received').catch(() => {}) // he asks again
    return
  }
  if (!known && party.requests.size >= HANDOVER_REQUESTS_MAX) return
  const request: HandoverRequest = {
    ...(id && { id }),
    identity,
    expiresAt: world.now() + HANDOVER_REQUEST_TTL_MS,
    direct: way.direct,
    declined: false,
    responding: false,
  }
  party.requests = new Map([...party.requests, [from, request]])
  world.changed()
  answer(party, from, request, 'received').catch(() => {})
}

/** Who waits for an answer. */
export const openRequests = (party: MusicParty): string[] =>
  isHost(party)
    ? [...party.requests]
        .filter(([nick, request]) => !request.declined && isOpen(party, nick, request))
        .map(([nick]) => nick)
    : []

export async function respondToHandover(party: MusicParty, nick: string, accept: boolean): Promise<void> {
  const { world } = party
  prune(party)
  const request = party.requests.get(nick)
  if (!isHost(party) || !request || request.declined) {
    world.changed()
    if (accept) throw new Error('Запрос больше не активен.')
    return
  }
  if (request.responding) throw new Error('Уже отправляем ответ на запрос.')
  request.responding = true
  try {
    if (accept) {
      await handOver(party, nick, request.identity, () => !request.declined && isOpen(party, nick, request))
      return
    }
    await answer(party, nick, request, 'declined')
    if (party.requests.get(nick) !== request) return
    // Kept, so that a repeated request hears the same answer.
    if (request.id) request.declined = true
    else party.requests = new Map([...party.requests].filter(([other]) => other !== nick))
  } finally {
    request.responding = false
    world.changed()
  }
}

// At the member who asks

function isCurrent(party: MusicParty, request: OutgoingRequest | undefined): request is OutgoingRequest {
  const { world, state } = party
  return (
    request !== undefined &&
    party.request === request &&
    world.isInVoice() &&
    state?.dj === request.target &&
    world.identityOf(request.target) === request.identity
  )
}

function finish(party: MusicParty, feedback: string): void {
  setFields(party, { request: undefined, feedback })
  party.world.changed()
}

export async function requestHandover(party: MusicParty): Promise<void> {
  const { world, state } = party
  if (!state || !world.isInVoice() || isHost(party) || !hasHost(party))
    throw new Error('Войдите в голос каюты с активным ведущим TREsic.')
  const target = state.dj
  const identity = world.identityOf(target)
  if (!identity) throw new Error('Ведущий TREsic пока недоступен.')
  if (isCurrent(party, party.request)) throw new Error('Запрос уже отправлен. Подождите ответа ведущего.')
  const request: OutgoingRequest = { target, identity, id: crypto.randomUUID(), received: false, repeated: false }
  setFields(party, { request, feedback: 'Отправляем запрос…' })
  world.changed()
  try {
    await sendRequest(party, request)
  } catch (error) {
    if (party.request === request) finish(party, '')
    throw error
  }
  if (!isCurrent(party, request) || request.received) return
  request.stepAt = world.now() + HANDOVER_DELIVERY_WAIT_MS
  party.feedback = 'Ждём подтверждения доставки…'
  world.changed()
}

const sendRequest = (party: MusicParty, request: OutgoingRequest, direct?: string): Promise<void> =>
  party.world.send(
    { kind: 'handover-request', id: request.id },
    { to: request.target, ...(direct && { direct }), isWanted: () => isCurrent(party, request) },
  )

export function hearHandoverAnswer(
  party: MusicParty,
  from: string,
  { id, answer: word }: { id: string; answer: 'received' | 'declined' },
  { peer }: PrivateWay,
): void {
  const { request, world } = party
  if (!isCurrent(party, request) || request.id !== id || request.target !== from) return
  if (bareJid(request.identity) !== peer) return
  if (word === 'declined') return finish(party, 'Ведущий отклонил запрос.')
  if (request.received) return
  setFields(request, { received: true, stepAt: world.now() + HANDOVER_REQUEST_TTL_MS })
  party.feedback = 'Ведущий получил запрос.'
  world.changed()
}

/** Once a second, and when the room's people change. */
export function followHandovers(party: MusicParty): void {
  const { request, world } = party
  if (prune(party)) world.changed()
  if (!request) return
  if (!isCurrent(party, request)) return finish(party, '')
  if (request.stepAt === undefined || world.now() < request.stepAt) return
  if (request.received) return finish(party, 'Ведущий не ответил. Можно повторить запрос.')
  if (request.repeated) return finish(party, 'Ведущий не подтвердил получение. Можно повторить запрос.')
  // Perhaps the room lost it: this time straight to the host's device.
  setFields(request, {
    repeated: true,
    stepAt: world.now() + HANDOVER_CONFIRM_WAIT_MS - HANDOVER_DELIVERY_WAIT_MS,
  })
  const { identity } = request
  sendRequest(party, request, jidResource(identity) ? identity : undefined).catch(() => {})
}
