import { bareJid, sameBareJid } from '@/core/jid'
import { flushSettingsMirror, useSettings } from '@/core/settings/settingsStore'
import { enrolledAccounts } from '@/link/device/enrollment'
import { linkOwner } from '@/link/session/linkAccount'

/*
 * One list for the whole device, whose accounts don't decide for each other. Entries of earlier versions name the
 * contact alone, and are everybody's.
 */

const entryOf = (owner: string, jid: string): string => `${owner} ${bareJid(jid)}`

/** Whether the user shut this contact out of his devices. */
export function isDeniedContact(jid: string, denied: readonly string[] = useSettings.getState().linkDeny): boolean {
  const own = entryOf(linkOwner(), jid)
  return denied.some((entry) => entry === own || sameBareJid(entry, jid))
}

export function allowContact(jid: string, allowed: boolean): void {
  const owner = linkOwner()
  const others = enrolledAccounts().filter((account) => account !== owner)
  const entries = useSettings
    .getState()
    .linkDeny.flatMap((entry) => (sameBareJid(entry, jid) ? others.map((account) => entryOf(account, jid)) : entry))
    .filter((entry) => entry !== entryOf(owner, jid))
  useSettings.getState().patch({ linkDeny: allowed ? entries : [...entries, entryOf(owner, jid)] })
  void flushSettingsMirror() // after a crash the profile folder's word counts
}
