import type { MusicState, MusicTrack, MusicWish } from '@/cabins/musicRoomSnapshot'
import { NS } from '@/core/namespaces'
import { callElementToTree } from '@/core/protocol/elementTree'
import { type MusicCommand, type MusicMessage, shortMusicText } from '@/music/wire/musicMessage'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/** Leaves out what isn't given. */
const attributes = (given: Record<string, string | number | undefined>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(given).flatMap(([name, value]) => (value === undefined ? [] : [[name, String(value)]])),
  )

const trackElement = ({ id, url, title, artist, durationMs, by, bytes, src, link }: MusicTrack): Element =>
  xml(
    'track',
    attributes({
      id,
      url,
      title: shortMusicText(title),
      artist: shortMusicText(artist),
      dur: Math.round(durationMs),
      by: shortMusicText(by),
      bytes: bytes || undefined,
      ...(src && link && { src, link }),
    }),
  )

const wishElement = ({ id, url, title, by, ts }: MusicWish): Element =>
  xml('wish', attributes({ id, url, title: shortMusicText(title), by: shortMusicText(by), ts: Math.round(ts) }))

const stateElement = ({ rev, dj, t0, cur, pos, paused, queue, wishes }: MusicState): Element =>
  xml(
    'state',
    attributes({ rev, dj, t0: Math.round(t0), cur, pos: Math.round(pos), paused: paused ? 1 : 0 }),
    xml('queue', {}, ...queue.map(trackElement)),
    xml('wishes', {}, ...wishes.map(wishElement)),
  )

function commandElement({ id, by, op, pos, index, trackId, url, title, track }: MusicCommand): Element {
  const details = { pos: pos === undefined ? pos : Math.round(pos), index, track: trackId || undefined }
  const link = { url: url || undefined, title: title ? shortMusicText(title) : undefined }
  return xml('cmd', attributes({ id, by, op, ...details, ...link }), ...(track ? [trackElement(track)] : []))
}

function messageElement(message: MusicMessage): Element {
  switch (message.kind) {
    case 'state':
      return stateElement(message.state)
    case 'wish':
      return wishElement(message.wish)
    case 'cmd':
      return commandElement(message.cmd)
    case 'ping':
      return xml('ping', attributes({ id: message.id, t1: Math.round(message.t1) }))
    case 'pong': {
      const { id, t1, t2, t3 } = message
      return xml('pong', attributes({ id, t1: Math.round(t1), t2: Math.round(t2), t3: Math.round(t3) }))
    }
    default: {
      const { kind, ...fields } = message
      return xml(kind, attributes(fields))
    }
  }
}

/** The element is for encryption: it never travels unencrypted. */
export const encodeMusicPayload = (message: MusicMessage): Element =>
  xml('music', { xmlns: NS.MUSIC }, messageElement(message))

/** Encrypted, a larger state no longer fits into one frame, and the host may lose the server connection. */
const MAX_STATE_BYTES = 45_000

export function fitsMusicMessage(state: MusicState): boolean {
  const text = JSON.stringify(callElementToTree(encodeMusicPayload({ kind: 'state', state })))
  return text.length <= MAX_STATE_BYTES && new TextEncoder().encode(text).length <= MAX_STATE_BYTES
}
