import { noteCallEvent } from '@/calls/lifecycle/callNotes'
import { mayCall } from '@/calls/lifecycle/incomingProposal'
import { onAnnounced } from '@/core/appBus'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { omemo } from '@/crypto/manager/managerState'
import { resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getDomain, getXmpp } from '@/xmpp/client/sessionRuntime'
import { onIncomingMessage } from '@/xmpp/notify/notificationPolicy'
import { androidNotifications } from '@/xmpp/ports'
import { getDelayStamp } from '@/xmpp/receiving/messageElement'

const FROM_NEW_DEVICE = '📞 Вам звонили с нового устройства. Чтобы слышать такие звонки, сверьте его отпечаток.'
const TO_NEW_DEVICE = '📞 Вам звонили. Это устройство зазвонит, когда собеседник сверит его отпечаток.'

/** An invitation that doesn't open rings nowhere. Where a new device is the reason, the chat says so, as for a text. */
export function noteUnheardCall(invitation: Element): void {
  const { from = '' } = invitation.attrs
  const header = invitation.getChild('encrypted', NS.OMEMO)?.getChild('header')
  if (!header || omemo.deviceId === null || !mayCall(from)) return
  const peer = bareJid(from)
  const ts = Math.min(getDelayStamp(invitation, getDomain() ?? '') ?? Infinity, serverNow())
  const { reason } = resolveDeviceTrust(peer, Number(header.attrs.sid), { recordUnknown: false })
  const isForUs = header.getChildren('key').some(({ attrs }) => Number(attrs.rid) === omemo.deviceId)
  if (!reason && isForUs) return
  const body = reason ? FROM_NEW_DEVICE : TO_NEW_DEVICE
  noteCallEvent(peer, 'missed', { body, ts, ...(reason && { omemoTrustHelp: true }) })
  callForAttention(peer, body)
  if (reason) ringOnceConfirmed(from)
}

/** As long as anybody waits for an answer. */
const CALLER_WAITS_MS = 45_000

/** Whoever still calls does so again when a device comes online: after the user's word this one greets him. */
function ringOnceConfirmed(caller: string): void {
  const { sameConnection } = captureSession()
  const stop = onAnnounced('tremzor-omemo-device-verified', ({ peer }) => {
    if (peer !== bareJid(caller)) return
    stop()
    if (sameConnection())
      getXmpp()
        ?.send(xml('presence', { to: caller }))
        .catch(() => {}) // he calls anew
  })
  setTimeout(stop, CALLER_WAITS_MS)
}

/** Nothing has rung: whoever looks elsewhere learns of it as of a text. */
function callForAttention(peer: string, body: string): void {
  const prefs = useChatPrefs.getState()
  const contact = findContact(useSession.getState().contacts, peer)
  const fromName = (contact && prefs.displayName(contact)) || peer
  if (!prefs.isMuted(peer)) androidNotifications.incoming({ from: peer, fromName, body }).catch(() => {})
  void onIncomingMessage({ peerJid: peer, body, mine: false, fromArchive: false, inserted: true })
}
