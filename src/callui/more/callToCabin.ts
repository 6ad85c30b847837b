import { callController } from '@/calls/lifecycle/callController'
import { type CallSession, isLiveCall } from '@/calls/lifecycle/callSession'
import { mayCall } from '@/calls/lifecycle/incomingProposal'
import { useCallView } from '@/callui/callView'
import { offerWay } from '@/callui/more/wayNotice'
import { type CallCabins, callCabins } from '@/callui/ports'
import { announce } from '@/core/appBus'
import { userErrorText } from '@/core/errorText'
import { bareJid, CABIN_VOICE_LIMIT, conversationKey, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showFailure, showMissingPart } from '@/core/notify/showFailure'
import { observableStore } from '@/core/observableStore'
import { serverNow } from '@/core/serverTime'
import type { Contact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { captureSession } from '@/xmpp/client/captureSession'

const NAME = 'Разговор'
const OVER = 'Этот звонок уже завершён'

/** A call on its way into a cabin. It belongs to the call: whether a panel shows it changes nothing. */
interface CabinMove {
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
  find: (name: string, people: readonly string[]) => Promise<string | null>
  create: (name: string, maxUsers: number) => Promise<string>
  invite: (room: string, name: string, account: string) => Promise<void>
  discard: (room: string) => Promise<void>
}

/**
 * Makes a room for the peer and the others, or takes that of their last talk, and invites them; nothing stays of a new
 * one when somebody can't be.
 */
async function createInvitedRoom(
  peer: string,
  participants: readonly string[],
  { check, find, create, invite, discard }: RoomSteps,
): Promise<string> {
  // The peer comes last: when somebody can't be invited, no dead invitation stays in his chat.
  const people = [...new Set([...participants, peer].map(bareJid))]
  const fits = participants.length > 0 && people.length > 1 && people.length < CABIN_VOICE_LIMIT
  if (!fits || !people.every(isAccount)) throw new Error(`В звонке может быть до ${CABIN_VOICE_LIMIT} участников`)
  check()
  const known = await find(NAME, people)
  check()
  const room = known ?? (await create(NAME, CABIN_VOICE_LIMIT))
  try {
    check()
    for (const person of people) {
      await invite(room, NAME, person)
      check()
    }
  } catch (error) {
    if (!known) await discard(room).catch(() => {}) // the first failure says more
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
  const { findCabinOf, createMusicRoom, destroyMusicRoom, inviteToRoom } = await loadCabins()
  const { account, client, sameConnection } = captureSession()
  const checkSession = () => {
    if (!client || !sameConnection()) throw new Error('Сеанс сменился')
  }
  const check = () => {
    checkSession()
    if (!sameBareJid(isActive(callId)?.peerJid, peer)) throw new Error(OVER)
  }
  check()
  if (participants.some((jid) => sameBareJid(jid, account))) throw new Error('Вы уже в разговоре')
  return createInvitedRoom(peer, participants, {
    check,
    find: findCabinOf,
    create: (name, maxUsers) => createMusicRoom(name, undefined, { maxUsers }),
    invite: inviteToRoom,
    async discard(room) {
      checkSession()
      await destroyMusicRoom(room)
    },
  })
}

/** The cabins into which the peer has invited us while we talked. */
function invitedMeanwhile({ peerJid, startedAt }: CallSession): string[] {
  const { jid, messages } = useSession.getState()
  const lasted = Date.now() - startedAt
  const conversation = messages[conversationKey(jid ?? '', peerJid)] ?? []
  return conversation.flatMap(({ cabinInvite, retracted }) =>
    cabinInvite && !retracted && serverNow() - cabinInvite.issuedAt < lasted ? bareJid(cabinInvite.room) : [],
  )
}

/** Whether there is a cabin in which this talk can go on. */
export const hasCabin = (call: CallSession): boolean =>
  moveOf(call.id).cabin !== null || invitedMeanwhile(call).length > 0

/** Whoever was heard in the call is heard in the cabin, and whoever was silent is silent there. */
const keepMicrophone = (micOn: boolean): void => useSettings.getState().patch({ cabinMicMuted: !micOn })
/** Ask when the call ends: its view soon tells of nothing, or of the next one. */
const isHeard = () => useCallView.getState().micOn

/**
 * The call is over, perhaps since the peer went ahead into a cabin. Whoever has followed his invitation by then, and only
 * waited for that, talks on there; everybody else is called after him.
 */
export async function talkOnInCabin(call: CallSession): Promise<void> {
  const rooms = invitedMeanwhile(call)
  if (rooms.length === 0) return
  const micOn = isHeard()
  try {
    const { joinVoice, snapshot } = await loadCabins()
    const { room, voice } = snapshot()
    if (callController.current || voice !== 'off') return
    if (!room || !rooms.includes(room))
      return offerCabin(rooms.at(-1)!, 'Вас зовут продолжить разговор в каюте.', micOn)
    keepMicrophone(micOn)
    await joinVoice()
  } catch (error) {
    showMissingPart(error)
    log.warn('call', 'the talk doesn’t go on in the cabin', error)
  }
}

/**
 * The cabin stays within reach when the call ends first: the peer may have gone ahead, or the server connection was
 * lost.
 */
function offerAfterCall(callId: string, cabin: string): void {
  const stop = callController.on((event) => {
    if (event.type !== 'state' || event.session.id !== callId || isLiveCall(event.session)) return
    stop()
    if (!moveOf(callId).running && invitedMeanwhile(event.session).length === 0)
      offerCabin(cabin, 'Звонок завершён. Разговор можно продолжить в каюте.', isHeard())
  })
}

const offerCabin = (cabin: string, text: string, micOn: boolean): void =>
  offerWay(text, 'Продолжить в каюте', () => void enterCabin(cabin, micOn))

/** Invites somebody to the talk. The move tells how it went. */
export async function addParticipant(callId: string, peer: string, contact: string): Promise<void> {
  const tell = begin(callId)
  if (!tell) return
  try {
    const cabin = await escalateCallToCabin(callId, peer, [contact])
    tell({ cabin, running: false })
    offerAfterCall(callId, cabin)
  } catch (error) {
    showMissingPart(error)
    tell({ running: false, error: userErrorText(error, 'Не удалось пригласить') })
  }
}

/** Opens the cabin with its voice. Only another account or connection stops it. */
export async function enterCabin(cabin: string, micOn: boolean, name = NAME): Promise<void> {
  const { sameConnection, sameAccount } = captureSession()
  keepMicrophone(micOn)
  try {
    const { open, joinVoice, snapshot } = await loadCabins()
    await open(cabin, name)
    if (sameConnection() && snapshot().voice === 'off') await joinVoice()
    if (!sameConnection()) return
    announce('tremzor-open-rooms')
    announce('tremzor-open-cabin')
  } catch (error) {
    const { conn } = useSession.getState()
    if (sameConnection() && conn === 'online') showFailure(error, userErrorText(error, 'Не удалось войти в каюту'))
    else if (sameAccount()) offerCabin(cabin, 'Связь прервалась. Разговор можно продолжить в каюте.', micOn)
  }
}

/** Hangs up and goes on in the cabin. */
export async function continueInCabin(callId: string): Promise<void> {
  const { cabin } = moveOf(callId)
  const tell = cabin && begin(callId)
  if (!tell) return
  try {
    await loadCabins()
    if (!isActive(callId)) throw new Error(OVER)
    // The call needs no server, the cabin does.
    if (useSession.getState().conn !== 'online') throw new Error('Нет соединения с сервером')
    const micOn = isHeard()
    void callController.hangup()
    await enterCabin(cabin, micOn)
  } catch (error) {
    showMissingPart(error)
    tell({ error: userErrorText(error, 'Не удалось войти в каюту') })
  } finally {
    tell({ running: false })
  }
}
