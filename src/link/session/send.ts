import { userErrorText } from '@/core/errorText'
import { type LinkAction, ownLinkKind } from '@/link/frames/packet'
import type { DenyReason } from '@/link/frames/packetBodies'
import { sendLinkPacket } from '@/link/frames/sendPacket'
import { ownNumber } from '@/link/session/linkAccount'

/** Sends a packet of this device. Null when it is on its way, else why not, for the user. */
export function sendFromHere(to: string, action: LinkAction, sid: string, body?: object | string): string | null {
  try {
    const text = typeof body === 'object' ? JSON.stringify(body) : body
    void sendLinkPacket(to, { action, sid, id: ownNumber(), kind: ownLinkKind(), body: text ?? '' })
    return null
  } catch (error) {
    return userErrorText(error, 'Не отправилось')
  }
}

export function sendLinkDeny(to: string, sid: string, why: DenyReason): void {
  sendFromHere(to, 'deny', sid, { why })
}
