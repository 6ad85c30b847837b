import { callController } from '@/calls/lifecycle/callController'
import { mayCall } from '@/calls/lifecycle/incomingProposal'
import { type CallCabins, callCabins } from '@/callui/ports'
import { announce } from '@/core/appBus'
import { errorText } from '@/core/errorText'
import { bareJid, CABIN_VOICE_LIMIT, sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { observableStore } from '@/core/observableStore'
import type { Contact } from '@/core/session/contact'
import { captureSession } from '@/xmpp/client/captureSession'

const NAME = 'Разговор'
const OVER = 'Этот звонок уже завершён'

/** A call on its way into a cabin. It belongs to the call: whether a panel shows it changes nothing. */
export interface CabinMove {
  callId: string
  /** The cabin, once everybody is invited. */
  cabin: string | null
  running: boolean
  error: string
}

const newMove = (callId = ''): CabinMove => ({ callId, cabin: null, running: false, error: '' })

const useMove = observableStore<{ move: CabinMove }>(() => ({ move: newMove() }))

export const moveOf = (callId: string, { move } = useMove.getState()): CabinMove =>
  move.callId === callId ? move : newMove(callId)

export function useCabinMove(callId: string): CabinMove {
  const move = useMove((state) => state.move)
  return moveOf(callId, { move })
}

/** Begins a step of the move; null while another one runs. What it tells later counts only for the same call. */
function begin(callId: string): ((patch: Partial<CabinMove>) => void) | null {
  const before = moveOf(callId)
  if (before.running) return null
  useMove.setState({ move: { ...before, running: true, error: '' } })
  return (patch) => {
    const { move } = useMove.getState()
    if (move.callId === callId) useMove.setState({ move: { ...move, ...patch } })
  }
}

/** Who can come along: people of the own server that may also call us, as others' programs take no invitation. */
export const participantCandidates = (contacts: readonly Contact[], peer: string): Contact[] =>
  contacts.filter(({ jid }) => mayCall(jid) && !sameBareJid(jid, peer))

const isAccount = (jid: string) => /^[^\s/@]+@[^\s/@]+$/.test(jid)

interface RoomSteps {
  /** Throws when the work must stop. */
  check: () => void
  create: (name: string, maxUsers: number) => Promise<string>
  invite: (room: string, name: string, account: string) => Promise<void>
  discard: (room: string) => Promise<void>
}

/** Makes a room for the peer and the others, and invites them; nothing stays of it when somebody can't be. */
async function createInvitedRoom(
  peer: string,
  participants: readonly string[],
  { check, create, invite, discard }: RoomSteps,
): Promise<string> {
  const people = [...new Set([peer, ...participants].map(bareJid))]
  const fits = participants.length > 0 && people.length > 1 && people.length < CABIN_VOICE_LIMIT
  if (!fits || !people.every(isAccount)) throw new Error(`В звонке может быть до ${CABIN_VOICE_LIMIT} участников`)
  check()
  const room = await create(NAME, CABIN_VOICE_LIMIT)
  try {
    check()
    for (const person of people) {
      await invite(room, NAME, person)
      check()
    }
  } catch (error) {
    await discard(room).catch(() => {}) // the first failure says more
    throw error
  }
  return room
}

function loadCabins(): Promise<CallCabins> {
  const load = callCabins()
  return load ? load() : Promise.reject(new Error('Каюты недоступны'))
}

const isActive = (callId: string) => {
  const { current } = callController
  return current?.id === callId && current.state === 'active' ? current : null
}

/** Makes the cabin in which the call can go on with the others. The call itself goes on. */
async function escalateCallToCabin(callId: string, peer: string, participants: readonly string[]): Promise<string> {
  const { createMusicRoom, destroyMusicRoom, inviteToRoom } = await loadCabins()
  const { account, client, isCurrent } = captureSession()
  const checkSession = () => {
    if (!client || !isCurrent()) throw new Error('Сеанс сменился')
  }
  const check = () => {
    checkSession()
    if (!sameBareJid(isActive(callId)?.peerJid, peer)) throw new Error(OVER)
  }
  check()
  if (participants.some((jid) => sameBareJid(jid, account))) throw new Error('Вы уже в разговоре')
  return createInvitedRoom(peer, participants, {
    check,
    create: (name, maxUsers) => createMusicRoom(name, undefined, { maxUsers }),
    invite: inviteToRoom,
    async discard(room) {
      checkSession()
      await destroyMusicRoom(room)
    },
  })
}

/** Invites somebody to the talk. The move tells how it went. */
export async function addParticipant(callId: string, peer: string, contact: string): Promise<void> {
  const tell = begin(callId)
  if (!tell) return
  try {
    tell({ cabin: await escalateCallToCabin(callId, peer, [contact]), running: false })
  } catch (error) {
    tell({ running: false, error: errorText(error) || 'Не удалось пригласить' })
  }
}

/** Hangs up and goes on in the cabin. From then on only another account or connection stops it. */
export async function continueInCabin(callId: string): Promise<void> {
  const { cabin } = moveOf(callId)
  const tell = cabin && begin(callId)
  if (!tell) return
  let hungUp = false
  try {
    const { open, joinVoice, snapshot } = await loadCabins()
    if (!isActive(callId)) throw new Error(OVER)
    const { isCurrent } = captureSession()
    hungUp = true
    void callController.hangup()
    await open(cabin, NAME)
    if (isCurrent() && snapshot().voice === 'off') await joinVoice()
    if (!isCurrent()) return
    announce('tremzor-open-rooms')
    announce('tremzor-open-cabin')
  } catch (error) {
    const text = errorText(error) || 'Не удалось войти в каюту'
    if (hungUp) showToast(text) // the panel went with the call
    else tell({ error: text })
  } finally {
    tell({ running: false })
  }
}
