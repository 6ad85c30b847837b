import { bareJid } from '@/core/jid'

/** Rooms that are joined and whose member lists were read: only then does a text reach everybody. */
const mucSendReadyRooms = new Set<string>()

export const markMucSendReady = (room: string): void => void mucSendReadyRooms.add(bareJid(room))
export const isMucSendReady = (room: string): boolean => mucSendReadyRooms.has(bareJid(room))
export const resetMucSendReady = (): void => mucSendReadyRooms.clear()
