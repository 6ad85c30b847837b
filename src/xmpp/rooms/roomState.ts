import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'

/** Rooms that are joined and whose members are known: only then can a message be encrypted for all. */
const mucSendReadyRooms = new Set<string>()

export const markMucSendReady = (room: string): void => void mucSendReadyRooms.add(bareJid(room))
export const isMucSendReady = (room: string): boolean => mucSendReadyRooms.has(bareJid(room))
export const resetMucSendReady = (): void => mucSendReadyRooms.clear()

/** The room was left: nothing can be sent there. */
export function noteMucLeft(room: string): void {
  useSession.getState().setMucJoined(room, false)
  mucSendReadyRooms.delete(bareJid(room))
}

/** Rooms that haven't said yet whether the user left them or is in: he may leave and enter again within a moment. */
const leaving = new Set<string>()

export const noteLeaving = (room: string): void => void leaving.add(bareJid(room))
/** To be called with what the room says; true the first time after he left. */
export const wasLeaving = (room: string): boolean => leaving.delete(bareJid(room))

/** The own affiliation by room, from the last own presence there. */
const mucAffiliations = perAccount(() => new Map<string, string>())

export const myMucAffiliation = (room: string): string => mucAffiliations().get(bareJid(room)) ?? ''
export const setMyMucAffiliation = (room: string, affiliation: string): void =>
  void mucAffiliations().set(bareJid(room), affiliation)
export const forgetMyMucAffiliation = (room: string): void => void mucAffiliations().delete(bareJid(room))

export type DenialReason = 'pin' | 'members'

export const mucDenied = signal<[room: string, reason: DenialReason]>()
/** The user is no longer in the room. `kicked`: not by his own choice. */
export const mucSelfGone = signal<[room: string, kicked: boolean]>()
/** The service lost the user although the connection is fine: he must join again. */
export const mucLost = signal<[room: string]>()
export const mucDestroyed = signal<[room: string]>()
export const mucCreated = signal<[room: string]>()
