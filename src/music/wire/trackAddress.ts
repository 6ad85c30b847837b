import { MUSIC_LINK_HOSTS } from '@/core/deployment'
import type { MusicTrack } from '@/cabins/musicRoomSnapshot'

const MAX_ADDRESS_LENGTH = 2048

const urlOf = (text: string): URL | undefined => (URL.canParse(text) ? new URL(text) : undefined)

/** The address as it was given, or nothing when no player may open it. */
export function sanitizeTrackUrl(text: string): string {
  const address = text.trim()
  if (!address || address.length > MAX_ADDRESS_LENGTH) return ''
  const url = urlOf(address)
  if (!url?.host) return ''
  if (url.protocol === 'https:' || url.protocol === 'http:') return address
  // The key of an uploaded file stands behind the "#".
  const isUpload = url.protocol === 'aesgcm:' && !url.username && !url.password && /^#[\da-f]{88}$/i.test(url.hash)
  return isUpload ? address : ''
}

const ID = String.raw`[1-9]\d{0,18}`
const SERVICE_PAGES = [
  ['track', new RegExp(`^(album/${ID}/)?track/${ID}$`)],
  ['album', new RegExp(`^album/${ID}$`)],
  ['playlist', new RegExp(String.raw`^(playlists/[\da-f-]{36}|users/[\w.-]{1,64}/playlists/${ID})$`, 'i')],
] as const

interface ServiceLink {
  /** Without query and fragment. */
  url: string
  kind: (typeof SERVICE_PAGES)[number][0]
}

/** A page of the music service that holds something to play. */
export function parseYandexMusicLink(text: unknown): ServiceLink | undefined {
  if (typeof text !== 'string') return undefined
  const link = text.trim()
  if (!link || link.length > MAX_ADDRESS_LENGTH || /[\s\p{Cc}]/u.test(link)) return undefined
  const url = urlOf(link)
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return undefined
  if (!MUSIC_LINK_HOSTS.includes(url.hostname)) return undefined
  const path = url.pathname.split('/').filter(Boolean).join('/')
  const kind = SERVICE_PAGES.find(([, form]) => form.test(path))?.[0]
  return kind && { url: `https://${url.hostname}${url.pathname}`, kind }
}

/** It only opens at the service; no player here has its sound. */
export const isServiceTrack = (track: MusicTrack): boolean => track.src === 'yandex' && Boolean(track.link)

/** What somebody typed as a link to a song: the entry, or what is wrong with it. */
export function musicLinkEntry(url: string, title: string): { url: string; title: string } | { error: string } {
  const address = /^https?:\/\//i.test(url.trim()) && sanitizeTrackUrl(url)
  if (!address) return { error: 'Нужна ссылка, начинающаяся с http' }
  return { url: address, title: title.trim() || address }
}
