import { announce } from '@/core/appBus'
import { HANDLE, PENDING, removeOwnerValue, SESSION, SNAPSHOT } from '@/passport/binding/accountRecords'

/* Loads at the start: signing out must work on a dead connection. */

/** Forgets the token and what it brought. */
export function forgetPassport(): void {
  removeOwnerValue(SESSION)
  removeOwnerValue(SNAPSHOT)
  announce('tremzor-passport-snapshot')
}

export function forgetTelegram(): void {
  removeOwnerValue(HANDLE)
  removeOwnerValue(PENDING)
  announce('tremzor-passport-context')
}
