import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'

/** Rooms that are joined and whose member lists were read: only then does a text reach everybody. */
const mucSendReadyRooms = new Set<string>()

export const markMucSendReady = (room: string): void => void mucSendReadyRooms.add(bareJid(room))
export const isMucSendReady = (room: string): boolean => mucSendReadyRooms.has(bareJid(room))
export const resetMucSendReady = (): void => mucSendReadyRooms.clear()

/** The room can't be written to any more. */
export function noteMucLeft(room: string): void {
  useSession.getState().setMucJoined(room, false)
  mucSendReadyRooms.delete(bareJid(room))
}

/** The own affiliation by room, from the last own presence there. */
const mucAffiliations = perAccount(() => new Map<string, string>())

export const myMucAffiliation = (room: string): string => mucAffiliations().get(bareJid(room)) ?? ''
export const setMyMucAffiliation = (room: string, affiliation: string): void =>
  void mucAffiliations().set(bareJid(room), affiliation)
export const forgetMyMucAffiliation = (room: string): void => void mucAffiliations().delete(bareJid(room))

function announcement<A extends unknown[]>() {
  const listeners = new Set<(...args: A) => void>()
  return {
    subscribe(listener: (...args: A) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    tell(...args: A): void {
      for (const listener of listeners)
        try {
          listener(...args)
        } catch (error) {
          log.warn('room', 'room listener failed', { error })
        }
    },
  }
}

export type DenialReason = 'pin' | 'members'

export const mucDenied = announcement<[room: string, reason: DenialReason]>()
/** `kicked`: not by the user's own wish. */
export const mucSelfGone = announcement<[room: string, kicked: boolean]>()
export const mucDestroyed = announcement<[room: string]>()
export const mucCreated = announcement<[room: string]>()
