import type { JoinOptions, Stay } from '@/cabinmedia/voice/stay'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'

let current: Stay | null = null
let turn = 0

/** The voice that the user is in or enters. */
export const currentStay = (): Stay | null => current
/** The voice that the user is in: the room has heard of him. */
export const enteredStay = (): Stay | null => (current?.entered ? current : null)

export function setCurrentStay(stay: Stay | null): void {
  current = stay
  turn++
}

/** Whether nobody entered or left since. */
export function captureTurn(): () => boolean {
  const mine = turn
  return () => turn === mine
}

/** Ask after each wait: a stay ends with its account too. */
export const isCurrentStay = (stay: Stay): boolean => stay === current && stay.sameAccount()

export function newStay(room: string, myNick: string, options: JoinOptions, callMember: Stay['callMember']): Stay {
  const { account, sameAccount } = captureSession()
  return {
    room,
    myNick,
    account,
    sameAccount,
    options,
    joining: true,
    entered: false,
    awaitsFirstSince: Date.now(),
    offline: false,
    ownership: null,
    localStream: null,
    listenerTrack: null,
    micOn: false,
    microphoneOffs: 0,
    callAudio: 'off',
    microphone: {
      cabin: null,
      sent: null,
      routing: 'idle',
      request: 0,
      opening: null,
      choiceWaits: false,
      revivals: { since: 0, count: 0 },
    },
    camera: { track: null, request: 0, opening: null, flipping: null },
    resuming: false,
    parkedVideoTracks: new Set(),
    iceServers: [],
    peers: new Map(),
    byOccupant: new Map(),
    presenceAt: new Map(),
    enteredAt: new Map(),
    readyNicks: new Set(),
    initialRetries: new Map(),
    pendingInitialIqIds: new Set(),
    cleanUps: [],
    callMember: (nick) => callMember(nick),
  }
}

/** As rooms write it: both sides of a pair compare these, and must come to the same. */
export const occupantJid = ({ room }: Pick<Stay, 'room'>, nick: string): string => `${room}/${nick}`

/** Everybody else who is in voice and done with entering. */
export function readyMembers(stay: Stay): string[] {
  const { callNicks = [], callPreparingNicks = [] } = contactOf(stay.room) ?? {}
  return callNicks.filter((nick) => nick !== stay.myNick && !callPreparingNicks.includes(nick))
}

/** Everybody else who is on his way into the voice. */
export function preparingMembers(stay: Stay): string[] {
  const { callNicks = [], callPreparingNicks = [] } = contactOf(stay.room) ?? {}
  return callPreparingNicks.filter((nick) => nick !== stay.myNick && callNicks.includes(nick))
}

/** Whoever can't be reached mustn't take a place; his next presence brings him back, or the end of the stay. */
export function dropCountedNick(stay: Stay, nick: string): void {
  if (nick && nick !== stay.myNick) useSession.getState().setMucCallState(stay.room, nick, false)
}

/** Who leaves since he doesn't hear somebody, and comes back, must find him in the call. */
export function restoreCountedNicks(stay: Stay): void {
  const { mucOccupants = [], callNicks = [] } = contactOf(stay.room) ?? {}
  for (const nick of stay.readyNicks)
    if (mucOccupants.includes(nick) && !callNicks.includes(nick))
      useSession.getState().setMucCallState(stay.room, nick, true)
}
