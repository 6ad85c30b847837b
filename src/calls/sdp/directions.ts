/** Who offered the session, and who answered it. */
export type JingleRole = 'initiator' | 'responder'
/** Who sends in a content. */
export type Senders = 'both' | 'none' | JingleRole
export type SdpDirection = 'sendrecv' | 'sendonly' | 'recvonly' | 'inactive'

export const otherRole = (role: JingleRole): JingleRole => (role === 'initiator' ? 'responder' : 'initiator')

export const isSdpDirection = (text: unknown): text is SdpDirection =>
  text === 'sendrecv' || text === 'sendonly' || text === 'recvonly' || text === 'inactive'

export const isSenders = (text: unknown): text is Senders =>
  text === 'both' || text === 'none' || text === 'initiator' || text === 'responder'

export const directionSends = (direction: string | undefined): boolean =>
  direction === 'sendrecv' || direction === 'sendonly'
export const directionReceives = (direction: string | undefined): boolean =>
  direction === 'sendrecv' || direction === 'recvonly'

const directionOf = (sends: boolean, receives: boolean): SdpDirection => {
  if (sends) return receives ? 'sendrecv' : 'sendonly'
  return receives ? 'recvonly' : 'inactive'
}

/** @param role of the party whose SDP it is */
export function sendersFromDirection(direction: string | undefined, role: JingleRole): Senders {
  if (direction === 'inactive') return 'none'
  if (direction === 'sendonly') return role
  return direction === 'recvonly' ? otherRole(role) : 'both'
}

/** @param role of the party whose SDP it becomes */
export function directionFromSenders(senders: string | undefined, role: JingleRole): SdpDirection {
  if (senders === 'none') return 'inactive'
  if (senders === role) return 'sendonly'
  return senders === otherRole(role) ? 'recvonly' : 'sendrecv'
}

/** What an answer may say: each side sends only what the other one takes. */
export const intersectDirection = (ours: SdpDirection, offered: SdpDirection): SdpDirection =>
  directionOf(directionSends(ours) && directionReceives(offered), directionReceives(ours) && directionSends(offered))

/** Whether that side sends in a content. */
export const sendersInclude = (senders: string | undefined, side: JingleRole): boolean =>
  senders === undefined || senders === 'both' || senders === side

export function sendersFor(ownRole: JingleRole, weSend: boolean, peerSends: boolean): Senders {
  if (weSend) return peerSends ? 'both' : ownRole
  return peerSends ? otherRole(ownRole) : 'none'
}

/** A content-modify never says that nobody sends. */
export const contentModifySenders = (senders: Senders, ownRole: JingleRole): Senders =>
  senders === 'none' ? otherRole(ownRole) : senders
