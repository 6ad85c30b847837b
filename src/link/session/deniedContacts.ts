import { bareJid, sameBareJid } from '@/core/jid'
import { useSettings } from '@/core/settings/settingsStore'

/** Whether the user shut this contact out of his devices. */
export const isDeniedContact = (jid: string, denied: readonly string[] = useSettings.getState().linkDeny): boolean =>
  denied.some((other) => sameBareJid(other, jid))

export function allowContact(jid: string, allowed: boolean): void {
  const others = useSettings.getState().linkDeny.filter((other) => !sameBareJid(other, jid))
  useSettings.getState().patch({ linkDeny: allowed ? others : [...others, bareJid(jid)] })
}
