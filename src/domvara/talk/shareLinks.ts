/*
 * Recognises links to known music, video and stream services. The host picks the kind of link and
 * a small function that finds the item's id in the path or the query. A link whose id can't be
 * found is still accepted, with `itemId` null.
 */
import type { LinkProposal } from '@/domvara/state/records'

type Kind = LinkProposal['kind']
type ItemOf = (url: URL) => string | null

/**
 * Empty parts are dropped, so leading and doubled slashes don't shift the places.
 */
const partsOf = ({ pathname }: URL) => pathname.split('/').filter(Boolean)
/**
 * For "/album/12/track/34" the word "track" is at place 2 and the answer is "34"; when nothing
 * follows the word it is null.
 */
const afterPart =
  (word: string): ItemOf =>
  (url) => {
    const parts = partsOf(url)
    const place = parts.indexOf(word)
    return place < 0 ? null : (parts[place + 1] ?? null)
  }
const query =
  (name: string): ItemOf =>
  ({ searchParams }) =>
    searchParams.get(name)
/**
 * With a count of 2, "/artist/song/more" gives "artist/song"; an empty path gives null.
 */
const firstParts =
  (count: number): ItemOf =>
  (url) =>
    partsOf(url).slice(0, count).join('/') || null
const path: ItemOf = ({ pathname }) => pathname.slice(1) || null

/** By exact host. */
const SHARE_LINK_SERVICES: ReadonlyMap<string, readonly [Kind, ItemOf]> = new Map([
  ['music.yandex.ru', ['music', afterPart('track')]],
  ['music.yandex.com', ['music', afterPart('track')]],
  ['open.spotify.com', ['music', afterPart('track')]],
  ['music.apple.com', ['music', query('i')]],
  ['soundcloud.com', ['music', firstParts(2)]],
  ['www.soundcloud.com', ['music', firstParts(2)]],
  ['vk.com', ['music', (url: URL) => query('z')(url) ?? path(url)]],
  ['music.youtube.com', ['video', query('v')]],
  ['www.youtube.com', ['video', query('v')]],
  ['youtu.be', ['video', path]],
  ['twitch.tv', ['stream', firstParts(1)]],
  ['www.twitch.tv', ['stream', firstParts(1)]],
  ['kick.com', ['stream', firstParts(1)]],
] as const)

export function parseShareLink(text: string): Pick<LinkProposal, 'kind' | 'url' | 'itemId'> | null {
  const url = URL.parse(text.trim())
  const service = url && SHARE_LINK_SERVICES.get(url.hostname)
  // The parser leaves `port` empty for 443, the default of https, so an address that spells out
  // that port still passes. Any other port, or a user name or password, is refused.
  const isPlain = url?.protocol === 'https:' && !url.username && !url.password && !url.port
  if (!service || !isPlain) return null
  const [kind, itemOf] = service
  return { kind, url: url.href, itemId: itemOf(url) }
}
