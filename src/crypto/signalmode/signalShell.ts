import { bareJid } from '@/core/jid'

/** One message as it is sent; the shell encrypted it for the peer's device. */
export interface SignalFrame {
  id: string
  /** Bare JIDs. */
  from: string
  to: string
  sender: number
  /** `cipher` is base64. */
  devices: { jid: string; id: number; type: number; cipher: string }[]
}

/** A message that the shell keeps until it is told that it was sent. */
export interface SignalOutboxEntry {
  id: string
  body: string
  ts: number
  frame: SignalFrame
}

/**
 * The desktop shell's second way of encryption, one session for each chat. It alone holds the keys. Accounts and
 * peers are bare JIDs; a rejected answer is a failure.
 */
export interface SignalChatShell {
  available(account: string): Promise<boolean>
  paired(account: string, peer: string): Promise<boolean>
  /** This device's pairing code for the chat. */
  localCard(account: string, peer: string): Promise<{ card: string; fingerprint: string }>
  /** Rejects for an invalid code, or one of another chat. */
  inspectCard(account: string, peer: string, card: string): Promise<{ fingerprint: string }>
  pair(account: string, peer: string, card: string): Promise<unknown>
  queue(account: string, text: { id: string; peer: string; body: string }): Promise<SignalOutboxEntry>
  /** Messages that weren't confirmed as sent, in the order to send. */
  pending(account: string): Promise<SignalOutboxEntry[]>
  sent(account: string, id: string): Promise<unknown>
  open(account: string, frame: SignalFrame): Promise<string>
  /** Drops what the chat has queued. */
  cancel(account: string, peer: string): Promise<unknown>
}

declare global {
  interface Window {
    /** In the desktop shell only. */
    tremzorSignalChat?: SignalChatShell
  }
}

export const signalShell = (): SignalChatShell | undefined =>
  typeof window === 'undefined' ? undefined : window.tremzorSignalChat

export async function isSignalAvailable(account: string): Promise<boolean> {
  try {
    return (await signalShell()?.available(bareJid(account))) === true
  } catch {
    return false
  }
}

interface SignalPair {
  account: string
  peer: string
}

const LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?'
const PERSON = new RegExp(`^[^@"'&/:<>\\s\\p{Cc}]{1,128}@(?=[^@]{1,253}$)${LABEL}(?:\\.${LABEL})*$`, 'u')

/** The two people of a chat that the shell can encrypt for; none for anybody else. */
export function signalChatPair(account: string | null, peer: string): SignalPair | null {
  const pair = { account: bareJid(account), peer: bareJid(peer) }
  return pair.account !== pair.peer && PERSON.test(pair.account) && PERSON.test(pair.peer) ? pair : null
}

export const pairKey = ({ account, peer }: SignalPair): string => JSON.stringify([account, peer])
