import { type DeskLink, setDeskLink, type TrustedDeskContext } from '@/link/desk/deskLink'
import { parseDeskMessage, type DeskMessage } from '@/link/desk/deskMessage'
import type { DeskRole } from '@/link/desk/deskRole'
import { resetDeskState } from '@/link/desk/deskState'

/** A channel that only notes what leaves. */
export class FakeChannel extends EventTarget {
  readonly sent: DeskMessage[] = []
  readyState = 'open'
  bufferedAmount = 0
  bufferedAmountLowThreshold = 0
  send(frame: string): void {
    this.sent.push(parseDeskMessage(frame)!)
  }
  close(): void {
    this.readyState = 'closed'
    this.dispatchEvent(new Event('close'))
  }
}

/** A session whose channel is open, without a network. */
export function openDesk(role: DeskRole, trusted?: Partial<TrustedDeskContext>) {
  const channel = new FakeChannel()
  const link: DeskLink = {
    sid: 'session1',
    role,
    offers: role === 'host',
    trusted: trusted && { mode: 'control', authorized: () => true, ...trusted },
    connection: { getSenders: () => [], getTransceivers: () => [], close: () => {} } as unknown as RTCPeerConnection,
    channel: channel as unknown as RTCDataChannel,
    undo: [],
  }
  setDeskLink(link)
  resetDeskState({ role, open: true, ...(link.trusted && { trusted: link.trusted.mode }) })
  return { link, channel }
}
