import type { Bytes } from '@/core/bytes'
import { currentProgram, type Program } from '@/shell/testing/program'
import { trueNow } from '@/shell/testing/trueTime'

/*
 * The space's file service as the programs reach it. The real server gives out the places; what is put there stays here,
 * so that it can be slow, full or away, and a line may break at any byte.
 */

/** "small": it refuses what isn't small. */
export type Mood = 'works' | 'away' | 'full' | 'fails' | 'small'

const BYTES_PER_MS = 10
const LONGEST_MS = 60_000
const TRAVEL_MS = 60
/** So long a place waits for its file to begin. One of less than 10 MB must be there by then: here all are. */
const PLACE_LASTS_MS = 300_000
const LITTLE_BYTES = 4000
/** Then it drops the line of a device that fell asleep. */
const SERVER_WAITS_MS = 60_000

let mood: Mood = 'works'
const places = new Map<string, { since: number; bytes?: Bytes }>()

export const fileService = {
  is(next: Mood): void {
    mood = next
  },
  get mood(): Mood {
    return mood
  },
  begin(): void {
    mood = 'works'
    places.clear()
  },
  /** What the server says to a program, on its way. */
  passes(text: string): string {
    if (!text.includes('<slot')) return text
    const url = /<put url='([^']+)'/.exec(text)?.[1]
    if (!url) return text
    if (mood === 'full')
      return text
        .replace(/type='result'/, "type='error'")
        .replace(
          /<slot.*<\/slot>/s,
          "<error type='wait'><resource-constraint xmlns='urn:ietf:params:xml:ns:xmpp-stanzas'/></error>",
        )
    places.set(url.replaceAll('&amp;', '&'), { since: trueNow() })
    return text
  },
}

const isReachable = (program: Program) => program.isOpen && program.hasNetwork && program.hasServer && mood !== 'away'

/** Answers its status. */
function take(url: string, authorized: boolean, bytes: Bytes, began: number): number {
  const place = places.get(url)
  if (mood === 'fails') return 502
  if (mood === 'small' && bytes.length > LITTLE_BYTES) return 413
  if (!place || !authorized) return 401
  if (began - place.since > PLACE_LASTS_MS) return 410
  if (place.bytes) return 409
  place.bytes = bytes
  return 201
}

/** An upload. What the line can't bear ends it. */
export class SimulatedRequest {
  status = 0
  readonly upload: {
    onprogress?: (event: { lengthComputable: boolean; loaded: number; total: number }) => void
  } = {}
  onload = () => {}
  onerror = () => {}
  onabort = () => {}
  private readonly program = currentProgram()!
  private url = ''
  private isAuthorized = false
  private isOver = false

  open(_method: string, url: string): void {
    this.url = url
  }
  setRequestHeader(name: string): void {
    this.isAuthorized ||= name === 'authorization'
  }
  private end(tell: () => void): void {
    if (this.isOver) return
    this.isOver = true
    this.program.lines.delete(this)
    tell()
  }
  abort(): void {
    this.end(() => this.onabort())
  }
  terminate(): void {
    this.end(() => this.program.after(1, () => this.onerror()))
  }

  send(file: Blob): void {
    const { program } = this
    const lag = TRAVEL_MS + program.lagMs
    const lasts = Math.min(LONGEST_MS, file.size / BYTES_PER_MS) * (program.lagMs > 0 ? 5 : 1)
    program.lines.add(this)
    const began = trueNow()
    const step = (part: number) => {
      if (this.isOver) return
      const slept = trueNow() - began - lag - lasts * part
      if (!isReachable(program) || slept > SERVER_WAITS_MS) return this.terminate()
      this.upload.onprogress?.({ lengthComputable: true, loaded: part * file.size, total: file.size })
    }
    for (const part of [0.25, 0.5, 0.75, 1]) program.after(lag + lasts * part, () => step(part))
    program.after(lag + lasts + 1, () => {
      if (this.isOver) return
      void file.arrayBuffer().then((bytes) => {
        if (this.isOver) return
        const status = take(this.url, this.isAuthorized, new Uint8Array(bytes), began)
        program.after(lag, () =>
          this.end(() => {
            this.status = status
            this.onload()
          }),
        )
      })
    })
  }
}

const answer = (url: string, status: number, bytes: Bytes = new Uint8Array(), type = '') => ({
  url,
  status,
  ok: status >= 200 && status <= 299,
  type: 'basic',
  redirected: false,
  headers: new Map([['content-type', type]]),
  arrayBuffer: () => Promise.resolve(bytes.slice().buffer),
})

/** What pages may fetch: the service's files, and their own copies. */
export function pageFetch(realFetch: typeof fetch): typeof fetch {
  return (async (address: string | URL, options: RequestInit = {}) => {
    const program = currentProgram()
    const url = String(address).split('#', 1)[0]! // as browsers do
    const { method = 'GET' } = options
    if (!program) return realFetch(address as string, options)
    if (url.startsWith('blob:')) {
      const copy = program.copies.get(url)
      if (!copy) throw new TypeError('Failed to fetch')
      return answer(url, 200, new Uint8Array(await copy.arrayBuffer()), copy.type)
    }
    await new Promise<void>((resolve, reject) => {
      const line = { terminate: () => program.after(1, () => reject(new TypeError('Failed to fetch'))) }
      program.lines.add(line)
      program.after(TRAVEL_MS + program.lagMs, () => {
        program.lines.delete(line)
        if (isReachable(program)) resolve()
        else reject(new TypeError('Failed to fetch'))
      })
    })
    if (!url.startsWith('https://share.')) throw new TypeError('Failed to fetch')
    if (mood === 'fails') return answer(url, 502)
    if (method === 'PUT') return answer(url, 401)
    const bytes = places.get(url)?.bytes
    return bytes ? answer(url, 200, bytes, 'application/octet-stream') : answer(url, places.has(url) ? 410 : 404)
  }) as unknown as typeof fetch
}
