import type { ServiceId } from '@/core/screens'

/** What the program shows without an account. "chats" and "link" say that they need one. */
export type GuestScreen = 'services' | 'passport' | 'chats' | ServiceId

/** Where a request to open something leads a guest. */
export const guestServiceTarget = (id: string, services: readonly ServiceId[]): GuestScreen =>
  services.find((known) => known === id) ?? 'chats'
