import { missedLineId, noteCallEvent } from '@/calls/lifecycle/callNotes'
import { isDealtWithById } from '@/calls/lifecycle/dealtCalls'
import { mayCall } from '@/calls/lifecycle/incomingProposal'
import { LONGEST_WAIT_MS } from '@/calls/lifecycle/noAnswer'
import { renewSession } from '@/calls/sealing/renewSession'
import { perAccount } from '@/core/account/perAccount'
import { onAnnounced } from '@/core/appBus'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import { omemo } from '@/crypto/manager/managerState'
import { resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import { P2P_OFFER_MS } from '@/media/transfer/transferLimits'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getDomain, getXmpp } from '@/xmpp/client/sessionRuntime'
import { onIncomingMessage } from '@/xmpp/notify/notificationPolicy'
import type { Closed } from '@/xmpp/ports'
import { getDelayStamp } from '@/xmpp/receiving/messageElement'

/** `lasts`: how long the other side waits for an answer. */
const KINDS = {
  call: {
    fromNew: '📞 Вам звонили с нового устройства. Чтобы слышать такие звонки, сверьте его отпечаток.',
    toNew: '📞 Вам звонили. Это устройство зазвонит, когда собеседник сверит его отпечаток.',
    lasts: LONGEST_WAIT_MS,
  },
  file: {
    fromNew: '📎 Вам отправляли файл напрямую с нового устройства. Чтобы видеть такие файлы, сверьте его отпечаток.',
    toNew: '📎 Вам отправляли файл напрямую. Это устройство увидит такие файлы, когда собеседник сверит его отпечаток.',
    lasts: P2P_OFFER_MS,
  },
  place: {
    fromNew: '📍 Вам предлагали связь GPS с нового устройства. Чтобы видеть такие предложения, сверьте его отпечаток.',
    toNew:
      '📍 Вам предлагали связь GPS. Это устройство увидит такие предложения, когда собеседник сверит его отпечаток.',
    lasts: P2P_OFFER_MS,
  },
}

/** An offer is repeated to devices that come online, and taken back in the end: one line tells of all that. */
const offeredAt = perAccount(() => new Map<string, number>())

function isOfferKnown(peer: string, kind: string): boolean {
  const key = `${kind} ${peer}`
  const before = offeredAt().get(key) ?? -Infinity
  offeredAt().set(key, Date.now())
  return Date.now() - before < P2P_OFFER_MS + 60_000
}

/**
 * An invitation that doesn't open rings nowhere, and what else is offered so shows nowhere. Where a new device is the
 * reason, the chat says so, as for a text.
 */
export function noteUnheard(invitation: Element, kind: keyof typeof KINDS, why?: Closed['why']): void {
  const { from = '', id = '' } = invitation.attrs // of a call: its own, by which another device says that it was taken
  const header = invitation.getChild('encrypted', NS.OMEMO)?.getChild('header')
  if (!header || omemo.deviceId === null || !mayCall(from)) return
  const peer = bareJid(from)
  const ts = Math.min(getDelayStamp(invitation, getDomain() ?? '') ?? Infinity, serverNow())
  const senderDevice = Number(header.attrs.sid)
  const { reason } = resolveDeviceTrust(peer, senderDevice, { recordUnknown: false })
  const isForUs = header.getChildren('key').some(({ attrs }) => Number(attrs.rid) === omemo.deviceId)
  if (!reason && isForUs) return void hearAgain(from, why)
  const { fromNew, toNew, lasts } = KINDS[kind]
  if (reason) askAgainOnceConfirmed(from, lasts)
  if (kind === 'call' ? isDealtWithById(id, peer) : isOfferKnown(peer, kind)) return
  const body = reason ? fromNew : toNew
  const isNoted = noteCallEvent(peer, kind === 'call' ? 'missed' : 'offer', {
    ...(kind === 'call' && id && { id: missedLineId(id) }),
    body,
    ts,
    ...(reason && { omemoTrustHelp: true, senderDevice }),
  })
  // Nothing has rung: whoever looks elsewhere learns of it as of a text.
  if (isNoted) void onIncomingMessage({ peerJid: peer, body, mine: false, fromArchive: false, inserted: true })
}

/** Whoever still waits for an answer invites each device anew that comes online. */
const comeOnlineFor = (device: string): void => {
  getXmpp()
    ?.send(xml('presence', { to: device }))
    .catch(() => {}) // he asks anew
}

async function hearAgain(device: string, why?: Closed['why']): Promise<void> {
  const { sameConnection } = captureSession()
  if ((await renewSession(device, why)) && sameConnection()) comeOnlineFor(device)
}

/** By device. */
const greetings = perAccount(() => new Map<string, () => void>())

/** Until the user's word about the device. */
function askAgainOnceConfirmed(device: string, lasts: number): void {
  const { sameConnection } = captureSession()
  greetings().get(device)?.()
  const stop = onAnnounced('tremzor-omemo-device-verified', ({ peer }) => {
    if (peer !== bareJid(device)) return
    stop()
    if (sameConnection()) comeOnlineFor(device)
  })
  greetings().set(device, stop)
  setTimeout(stop, lasts)
}
