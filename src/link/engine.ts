/*
 * Ties the Link session code to the rest of the program. Importing it has effects: it connects the
 * senders, hooks and listeners at the bottom. The `engine` object gathers what is called from
 * outside, and its `loadLinkPairs` adds the steps that must surround the loading of pairs.
 */
import { decisionsRestored } from '@/core/decisionCopy'
import { bareJid } from '@/core/jid'
import { formerContactHearers } from '@/core/ports'
import { useSession } from '@/core/session/sessionStore'
import { setDeskSignalSender } from '@/link/desk/signalling'
import { setDeskLinkHook } from '@/link/desk/transport'
import { openLinkFrame } from '@/link/frames/openFrame'
import type { LinkAction } from '@/link/frames/packet'
import { noteUnsentPacket } from '@/link/frames/sendPacket'
import { loadLinkPairs } from '@/link/pairing/pairStore'
import { announceLinkCard } from '@/link/session/announceCard'
import { endLinkSession } from '@/link/session/endSession'
import { findFormerContacts, shutOutFormer } from '@/link/session/formerContacts'
import { handleLinkPacket } from '@/link/session/handlePacket'
import { endLeftSession } from '@/link/session/leftSession'
import { noteDeskLink } from '@/link/session/reconnect'
import { resetLink } from '@/link/session/reset'
import { getLinkSession } from '@/link/session/sessionState'
import { sendDeskSignal } from '@/link/session/startDesk'
import { untilRosterLoaded } from '@/xmpp/roster/knownPeople'

/** What loads once the session is online: whoever asks for this device then finds it ready. */
export const engine = {
  announceLinkCard,
  endLinkSession,
  handleLinkPacket,
  openLinkFrame,
  resetLink,
  async loadLinkPairs(account: string, deviceId: string): Promise<void> {
    await decisionsRestored() // first: whoever has a pair may ask
    // Calls the imported function, not this method: a method's name isn't a variable inside it.
    await loadLinkPairs(account, deviceId)
    endLeftSession()
    // Not awaited, so the caller doesn't wait for the roster.
    void untilRosterLoaded().then(findFormerContacts)
  },
}

/** Without these, a request or its answer hangs. */
const HANDSHAKE: readonly LinkAction[] = ['hello', 'trusted-hello', 'challenge', 'proof', 'accept', 'trusted-accept']

// Only a handshake packet of the current session resets Link. One left over from an earlier `sid`
// mustn't end the session that replaced it.
noteUnsentPacket.connect(({ action, sid }) => {
  if (HANDSHAKE.includes(action) && sid === getLinkSession().sid)
    resetLink('Не удалось отправить запрос Линка. Проверьте связь устройств.')
})
setDeskSignalSender(sendDeskSignal)
setDeskLinkHook(noteDeskLink)
formerContactHearers.join(shutOutFormer)
// Compares bare addresses, so a new resource of the same account keeps the session. The first
// sign-in has no address before it and resets nothing.
useSession.subscribe(({ jid }, before) => {
  if (before.jid && bareJid(jid) !== bareJid(before.jid)) resetLink()
})
