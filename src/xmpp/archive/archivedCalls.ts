import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { serverNow } from '@/core/serverTime'
import { useSession } from '@/core/session/sessionStore'
import type { ArchiveItem } from '@/xmpp/archive/archiveQuery'
import { loadArchiveSyncPoint } from '@/xmpp/archive/syncPoint'
import { control, encryption, LONGEST_CALL_MS, messageTakers, type StoredCall } from '@/xmpp/ports'
import { senderDeviceOf } from '@/xmpp/receiving/envelope'
import { isCallInvitation, isCallOutcome } from '@/xmpp/receiving/messageElement'
import { takenBy } from '@/xmpp/session/takenBy'

const DAY_MS = 24 * 60 * 60 * 1000

/**
 * Earlier versions read the archive at every start from the first text on whose device nobody had decided, weeks ago
 * perhaps. Up to the last text that they stored they had told of the calls, and knew which ones another own device took.
 */
export function callsToldUpTo(account: string): number {
  const { since = 0 } = useChatPrefs.getState().get(account)
  if (loadArchiveSyncPoint(account).waiting) return since
  const stored = Object.values(useSession.getState().messages).map((list) => list.at(-1)?.ts ?? 0)
  return Math.max(since, Math.min(serverNow() - DAY_MS, Math.max(0, ...stored))) // some may have come just now
}

/** Whether the entry calls this account. A device that was refused rings nowhere, and so calls nobody in vain. */
export function isCallForUs({ msg, ts = 0 }: ArchiveItem, account: string): boolean {
  const from = bareJid(msg.attrs.from)
  return isCallInvitation(msg) && from !== account && !encryption.isRefusedWriting(from, senderDeviceOf(msg), ts)
}

/** Such a call is noted as missed only later: a program that is closed before must read of it again. */
export const mayStillRing = ({ ts = 0 }: ArchiveItem): boolean => ts + LONGEST_CALL_MS >= serverNow()

export const storedCall = ({ msg: { attrs }, ts = 0 }: ArchiveItem): StoredCall => ({
  from: attrs.from ?? '',
  id: attrs.id ?? '',
  ts,
})

/** What is said of calls counts as if it came now: whoever merely knows the password can write there, too. */
export async function takeCallOutcomes(items: readonly ArchiveItem[], account: string): Promise<void> {
  for (const { msg, ts = 0 } of items) {
    if (!isCallOutcome(msg, account)) continue
    const word = await control.open(msg, ts).catch((error: unknown) => {
      log.info('call', 'an archived word about a call stays closed', error)
      return null
    })
    if (word) takenBy(messageTakers, word)
  }
}
