import { buildIceServers } from '@/calls/ice/iceServers'
import { ensureScreenServers, screenServers } from '@/cabinmedia/screen/screenServers'

/**
 * The ways to the other device that the account's domain and the program know. To be called as soon as a session is
 * asked for: a server that doesn't answer must not hold up the first picture. Never rejects; kept for an hour.
 */
export async function linkIceServers(): Promise<RTCIceServer[]> {
  await ensureScreenServers().catch(() => {}) // without a session there is nobody to ask
  const known = screenServers()
  return known.length > 0 ? [...known] : buildIceServers()
}
