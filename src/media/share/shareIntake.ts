import { MUSIC_LINK_HOSTS, MUSIC_SHORT_HOST } from '@/core/deployment'
import { log } from '@/core/log/logger'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'
import { signal } from '@/core/signal'
import { withoutEnd } from '@/core/withoutEnd'

/* Links that the user shares into the program from another app. */

export interface SharedLink {
  url: string
  /** May be empty. */
  title: string
  /** Everything that was shared. */
  text: string
  at: number
  source: 'android' | 'web'
}

interface SharePayload {
  text?: string
  url?: string
  subject?: string
  at?: number
}

interface SharePlugin {
  addListener(event: 'shareReceived', listener: (payload: SharePayload) => void): Promise<unknown>
  /** What was shared before the program ran. */
  takePending(): Promise<SharePayload | null>
}

const MAX_TITLE_LENGTH = 120
/** Android may deliver one share by both ways. */
const SAME_SHARE_MS = 5000

let started = false
let pending: SharedLink | undefined
const listeners = signal<[link: SharedLink]>()

/** The first web address in a text, empty without one. */
export const extractLink = (text: string): string => withoutEnd(/https?:\/\/\S+/.exec(text)?.[0] ?? '', '),.')

/** What a shared text says beside its links. */
export function titleFromShareText(text: string, otherwise = ''): string {
  const words = text.replace(/https?:\/\/\S+/g, '').trim() || otherwise
  return withoutEnd(words.replace(/\s+/g, ' ').replace(/^[-: ]+/, ''), '-: ').slice(0, MAX_TITLE_LENGTH)
}

export function isYandexMusicLink(link: string): boolean {
  const host = /^https?:\/\/([^/]+)\//i.exec(link)?.[1]?.toLowerCase()
  return host === MUSIC_SHORT_HOST || (host !== undefined && MUSIC_LINK_HOSTS.includes(host))
}

/** The link that waits for a place to go. */
export const peekSharedLink = (): SharedLink | undefined => pending

/** The same, and it waits no longer. */
export function takeSharedLink(): SharedLink | undefined {
  const link = pending
  pending = undefined
  return link
}

export const onSharedLink = listeners.subscribe

function accept(link: SharedLink): void {
  if (pending?.url === link.url && Math.abs(link.at - pending.at) < SAME_SHARE_MS) return
  pending = link
  log.info('ui', 'shared link', { url: link.url, source: link.source })
  listeners.tell(link)
}

function acceptFromAndroid({ text = '', url, subject, at = Date.now() }: SharePayload): void {
  const link = url || extractLink(text)
  if (link) accept({ url: link, title: titleFromShareText(text, subject), text, at, source: 'android' })
}

function listenToAndroid(): void {
  const plugin = nativePlugin<SharePlugin>('Share')
  if (!plugin) return
  plugin
    .addListener('shareReceived', acceptFromAndroid)
    .catch((error: unknown) => log.warn('ui', 'share listener failed', error))
  plugin.takePending().then(
    (payload) => payload && acceptFromAndroid(payload),
    () => {}, // nothing waited
  )
}

/** The web app gets a share as parameters of its address, which are gone from there afterwards. */
function readAddress(): void {
  const parameters = new URLSearchParams(location.search)
  const text = parameters.get('share_text') ?? ''
  const url = parameters.get('share_url') || extractLink(text)
  if (!url) return
  const title = titleFromShareText(text, parameters.get('share_title') ?? '')
  accept({ url, title, text, at: Date.now(), source: 'web' })
  for (const name of ['share_url', 'share_text', 'share_title']) parameters.delete(name)
  const rest = parameters.toString()
  history.replaceState(history.state, '', rest ? `/?${rest}` : '/')
}

/** Begins to take shared links, once for each run. */
export function startShareIntake(): void {
  if (started) return
  started = true
  if (isNativeAndroid()) listenToAndroid()
  else readAddress()
}
