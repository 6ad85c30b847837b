/*
 * Fetches an address over HTTP or HTTPS and turns the outcome, failures included, into one result
 * record. The address is checked first, then requested; each response goes to the redirect policy,
 * which ends the loop, refuses, or names the next address. Names of the local service are sent to
 * a port on this machine, others go out unless the network is set as cut off. The final body is
 * read up to a size limit and shaped as the caller asked.
 */
import { request as httpRequest, type IncomingMessage } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { isAllowedFetchUrl, MAX_FETCH_BYTES, maxFetchRedirects, redirectDecision } from '../src/core/net/fetchPolicy'
import type { FetchRequest, FetchResult } from '../src/core/platform/bridgeTypes'
import { domain } from '../space/server'

const PATIENCE_MS = 180_000

/** Fetches for the page, without a browser's cross-origin rules but under the program's own address policy. */
export async function netFetch({ url, responseType }: FetchRequest, network: ShellNetwork): Promise<FetchResult> {
  if (!isAllowedFetchUrl(url)) return { ok: false, error: 'URL not allowed' }
  try {
    for (let next = url, redirects = 0; ; redirects++) {
      const response = await get(new URL(next), network)
      const status = response.statusCode ?? 0
      const decision = redirectDecision(next, status, response.headers.location)
      // The await matters: without it, a failure while reading or parsing the body would escape
      // the catch below.
      if (decision === 'done') return await shapeResponse(response, responseType)
      // The body of a redirect is not read, so its connection is dropped here.
      response.destroy()
      if (decision === 'deny') return { ok: false, status, error: 'URL not allowed' }
      // Counted from 0: with a limit of 5, five redirects are followed and the sixth is an error.
      if (redirects === maxFetchRedirects()) return { ok: false, status, error: 'слишком много перенаправлений' }
      next = decision
    }
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error) }
  }
}

export interface ShellNetwork {
  /** The first port of the local service, which has the service's names. */
  spacePort: number
  /** Whether other names are looked up. */
  outside: 'reachable' | 'cut off'
}

function get(url: URL, { spacePort, outside }: ShellNetwork): Promise<IncomingMessage> {
  const local = url.hostname === domain || url.hostname.endsWith(`.${domain}`)
  if (!local && outside === 'cut off') throw new Error(`getaddrinfo ENOTFOUND ${url.hostname}`)
  return new Promise((resolve, reject) => {
    const secure = url.protocol === 'https:'
    // The local service has one certificate of its own making and one secure port.
    const target = local ? { hostname: '127.0.0.1', port: spacePort + 2, rejectUnauthorized: false } : {}
    // The target comes last and overrides the address's host and port, while the host header and
    // servername keep the original name.
    const options = { headers: { host: url.host }, servername: url.hostname, timeout: PATIENCE_MS, ...target }
    const request = secure || local ? httpsRequest(url, options) : httpRequest(url, options)
    request.once('response', resolve).once('error', reject)
    // Destroying with an error raises the error event, which rejects the promise.
    request.once('timeout', () => request.destroy(new Error('timeout')))
    request.end()
  })
}

async function shapeResponse(response: IncomingMessage, responseType: FetchRequest['responseType']) {
  const status = response.statusCode ?? 0
  const head = { status, contentType: response.headers['content-type'] ?? '' }
  const body = await readLimited(response)
  // Only an oversized body is undefined; an empty one is still a Buffer and passes.
  if (!body) return { ok: false, ...head, error: 'response too large' }
  const text = () => body.toString('utf8')
  if (status < 200 || status > 299) return { ok: false, ...head, error: `HTTP ${status}`, text: text().slice(0, 400) }
  if (responseType === 'arrayBuffer') return { ok: true, ...head, base64: body.toString('base64') }
  if (responseType === 'text') return { ok: true, ...head, text: text() }
  return { ok: true, ...head, json: JSON.parse(text()) as unknown }
}

async function readLimited(response: IncomingMessage): Promise<Buffer | undefined> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of response as AsyncIterable<Buffer>) {
    length += chunk.length
    if (length > MAX_FETCH_BYTES) return undefined // leaving the loop ends the response
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
