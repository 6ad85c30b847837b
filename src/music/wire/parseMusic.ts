/*
 * Turns the music element of a message into a typed MusicMessage, or undefined when it can't be
 * used. parseMusicPayload takes the first child of that element, and parseChild picks a reader by
 * the child's name. The readers for tracks, wishes, commands and state give undefined when a
 * required attribute is missing, while most numbers fall back to a default or are clamped. Nothing
 * is kept between calls.
 */
import type { MusicState, MusicTrack, MusicWish } from '@/cabins/musicRoomSnapshot'
import { childElements } from '@/core/elements'
import { NS } from '@/core/namespaces'
import {
  MAX_REVISION,
  MUSIC_COMMAND_OPS,
  MUSIC_WISH_LIMIT,
  type MusicMessage,
  shortMusicText,
} from '@/music/wire/musicMessage'
import { parseYandexMusicLink, sanitizeTrackUrl } from '@/music/wire/trackAddress'
import type { Element } from '@/xmpp/client/createXmppClient'

/** What isn't a finite number reads as missing. */
function numberOf({ attrs }: Element, name: string, missing = 0): number {
  // An empty attribute converts to 0, so `missing` stands in only for an absent one or for text
  // such as "abc" or "Infinity".
  const value = Number(attrs[name] ?? Number.NaN)
  return Number.isFinite(value) ? value : missing
}

const atLeastZero = (element: Element, name: string) => Math.max(0, numberOf(element, name))
const textOf = ({ attrs }: Element, name: string) => attrs[name] ?? ''
const shortTextOf = (element: Element, name: string) => shortMusicText(textOf(element, name))
/**
 * Lowercase hex only: the same id in capitals is refused.
 */
const isUuid = (text: string) => /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.test(text)

/**
 * An absent `rev` reads as 0, a fraction is cut towards zero, and anything beyond MAX_REVISION on
 * either side gives undefined. Negative values pass here; parseState raises them to 0.
 */
function revisionOf(element: Element): number | undefined {
  const rev = Math.trunc(numberOf(element, 'rev'))
  return Math.abs(rev) <= MAX_REVISION ? rev : undefined
}

function parseMusicTrack(element: Element): MusicTrack | undefined {
  const id = textOf(element, 'id')
  const url = sanitizeTrackUrl(textOf(element, 'url'))
  if (!id || !url) return undefined
  // `link` wins over `url` when the attribute is there. If the address is no page of the service,
  // the track stays an ordinary one with its own `url`, without `src` and `link`.
  const service = textOf(element, 'src') === 'yandex' && parseYandexMusicLink(element.attrs.link ?? url)
  const bytes = numberOf(element, 'bytes')
  return {
    id,
    url: service ? service.url : url,
    title: shortTextOf(element, 'title'),
    artist: shortTextOf(element, 'artist'),
    durationMs: atLeastZero(element, 'dur'),
    by: shortTextOf(element, 'by'),
    ...(bytes > 0 && { bytes }),
    ...(service && { src: 'yandex', link: service.url }),
  }
}

function parseMusicWish(element: Element): MusicWish | undefined {
  const id = textOf(element, 'id')
  const url = sanitizeTrackUrl(textOf(element, 'url'))
  if (!id || !url) return undefined
  return { id, url, title: shortTextOf(element, 'title'), by: shortTextOf(element, 'by'), ts: numberOf(element, 'ts') }
}

function parseMusicCommand(element: Element): MusicMessage | undefined {
  const [id, by, name] = ['id', 'by', 'op'].map((key) => textOf(element, key)) as [string, string, string]
  // Finding the name in the known list also narrows its type; an unknown op drops the whole
  // command.
  const op = MUSIC_COMMAND_OPS.find((known) => known === name)
  if (!id || !by || !op) return undefined
  const [trackId, url] = [textOf(element, 'track'), textOf(element, 'url')]
  const title = shortTextOf(element, 'title')
  // The `track` attribute holds an id, while a child element of the same name describes a whole
  // track. A damaged child is left out and the command still counts.
  const given = element.getChild('track')
  const track = given && parseMusicTrack(given)
  // Optional fields appear only when they hold something. `pos` and `index` are tested as text, so
  // "0" is kept; testing the number would lose it.
  return {
    kind: 'cmd',
    cmd: {
      id,
      by: shortMusicText(by),
      op,
      ...(textOf(element, 'pos') && { pos: atLeastZero(element, 'pos') }),
      ...(textOf(element, 'index') && { index: Math.trunc(numberOf(element, 'index')) }),
      ...(trackId && { trackId }),
      ...(url && { url }),
      ...(title && { title }),
      ...(track && { track }),
    },
  }
}

/**
 * A missing list reads as empty, and an entry its reader refuses is dropped without spoiling the
 * others.
 */
const readAll = <T>(list: Element | undefined, name: string, read: (element: Element) => T | undefined): T[] =>
  (list?.getChildren(name) ?? []).flatMap((element) => read(element) ?? [])

function parseState(element: Element): MusicState | undefined {
  const dj = textOf(element, 'dj')
  const rev = revisionOf(element)
  if (!dj || rev === undefined) return undefined
  const queue = readAll(element.getChild('queue'), 'track', parseMusicTrack)
  // The index is checked against the queue as it was read, after damaged tracks fell out. With
  // three tracks sent and one refused, `cur` 2 is past the end and becomes -1, which stands for no
  // current track.
  const cur = Math.trunc(numberOf(element, 'cur', -1))
  return {
    rev: Math.max(0, rev),
    dj,
    t0: numberOf(element, 't0'),
    cur: cur >= 0 && cur < queue.length ? cur : -1,
    pos: atLeastZero(element, 'pos'),
    paused: ['1', 'true'].includes(textOf(element, 'paused')),
    queue,
    wishes: readAll(element.getChild('wishes'), 'wish', parseMusicWish).slice(-MUSIC_WISH_LIMIT),
  }
}

function parseChild(child: Element): MusicMessage | undefined {
  const id = textOf(child, 'id')
  switch (child.name) {
    case 'state': {
      const state = parseState(child)
      return state && { kind: 'state', state }
    }
    case 'state-req':
      return { kind: 'state-req' }
    case 'wish': {
      const wish = parseMusicWish(child)
      return wish && { kind: 'wish', wish }
    }
    case 'cmd':
      return parseMusicCommand(child)
    case 'claim': {
      const rev = revisionOf(child)
      // Compared with undefined because revision 0 is valid and a plain truth test would return 0
      // instead of a message.
      return rev === undefined ? rev : { kind: 'claim', rev }
    }
    case 'handover': {
      const rev = revisionOf(child)
      return rev === undefined ? rev : { kind: 'handover', to: textOf(child, 'to'), rev }
    }
    case 'handover-request':
      // Looks at the raw attribute because `id` is '' both when absent and when empty. A request
      // without an id is accepted; one with an empty or malformed id is not.
      if (child.attrs.id === undefined) return { kind: 'handover-request' }
      return isUuid(id) ? { kind: 'handover-request', id } : undefined
    case 'handover-answer': {
      const { answer } = child.attrs
      return isUuid(id) && (answer === 'received' || answer === 'declined')
        ? { kind: 'handover-answer', id, answer }
        : undefined
    }
    case 'ping':
      return id ? { kind: 'ping', id, t1: numberOf(child, 't1') } : undefined
    case 'pong': {
      // Times that are absent or no numbers become 0; only a missing id makes the pong unusable.
      const [t1, t2, t3] = ['t1', 't2', 't3'].map((name) => numberOf(child, name)) as [number, number, number]
      return id ? { kind: 'pong', id, t1, t2, t3 } : undefined
    }
    default:
      return undefined
  }
}

/** What the message says about the music; nothing when it is no music message, or a damaged one. */
export function parseMusicPayload(message: Element): MusicMessage | undefined {
  // Only the first child element counts; any after it are ignored.
  const [child] = childElements(message.getChild('music', NS.MUSIC))
  return child && parseChild(child)
}
