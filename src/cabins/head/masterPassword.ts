import { bareJid } from '@/core/jid'
import { signal } from '@/core/signal'

/* Who knows the master password heads the space. It is held for this run only, and never stored or logged. */

let password = ''
let account = ''
let generation = 0
const listeners = signal()

function announce(): void {
  listeners.tell()
}

export const isSpaceHeadUnlocked = (): boolean => password !== ''

/** The answer unsubscribes. */
export const onSpaceHeadChange = listeners.subscribe

/** What a request goes with; none for an account that didn't confirm it. */
export const masterPasswordOf = (own: string): string => (account === bareJid(own) ? password : '')

/** Moves with each unlocking and forgetting: an answer to an older request counts no more. */
export const spaceHeadGeneration = (): number => generation
export const nextSpaceHeadGeneration = (): number => ++generation

export function holdMasterPassword(confirmed: string, own: string): void {
  password = confirmed
  account = bareJid(own)
  announce()
}

export function forgetMasterPassword(): void {
  generation += 1
  if (!password && !account) return
  password = ''
  account = ''
  announce()
}

/** A login begins: another account hasn't confirmed anything. */
export function bindSpaceHeadAccount(jid: string): void {
  if (password && account && account !== bareJid(jid)) forgetMasterPassword()
  else if (password) account = bareJid(jid)
}
