import type { OutgoingPacket } from '@/link/frames/packet'

/**
 * Seals a packet for the contact's paired device and sends it; true when it went out. Throws at once, not as a rejected
 * promise, when there is no session or no pair: callers show that.
 */
export function sendLinkPacket(_to: string, _packet: OutgoingPacket): Promise<boolean> {
  throw new Error('Нет сети')
}
