import { toHex } from '@/core/bytes'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, NS_STANZAS, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getDomain, getLocalJid } from '@/xmpp/client/sessionRuntime'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'

export const GROUP_CABINS_NS = 'urn:tremzor:group-cabins:1'
const LIST_MS = 8000
const SESSION_CHANGED = 'Аккаунт или соединение сменились'
const NO_SERVICE = 'Нет связи с сервером кают'

/** A request that failed: its words are for the user, its condition for the program. */
export class ServiceError extends Error {
  readonly condition?: string

  constructor(message: string, condition?: string) {
    super(message)
    this.condition = condition
  }
}

/** An id that nobody can guess, so that nobody else can answer. */
export const secretRequestId = (prefix: string): string => prefix + toHex(crypto.getRandomValues(new Uint8Array(24)))

export const newCabinListRequestId = (): string => secretRequestId('clist-')

export interface Waiting {
  client: XmppClient
  isCurrent: () => boolean
  /** Whether the answer comes from whom was asked, and is for this device. */
  isFromAsked: (answer: Element) => boolean
  timeoutMs: number
  texts: { changed: string; unsent: string; refused: string; silent: string }
}

/** Sends a request and waits for its answer; rejects with a `ServiceError`. */
export function requestAnswer(request: Element, waiting: Waiting): Promise<Element> {
  const { client, texts } = waiting
  return new Promise((resolve, reject) => {
    const finish = () => {
      clearTimeout(timer)
      client.removeListener('stanza', onStanza)
    }
    const fail = (text: string, condition?: string) => {
      finish()
      reject(new ServiceError(text, condition))
    }
    const onStanza = (stanza: Element) => {
      if (!waiting.isCurrent()) return fail(texts.changed)
      if (stanza.name !== 'iq' || stanza.attrs.id !== request.attrs.id || !waiting.isFromAsked(stanza)) return
      if (stanza.attrs.type === 'error') fail(texts.refused, conditionIn(stanza))
      else if (stanza.attrs.type === 'result') {
        finish()
        resolve(stanza)
      }
    }
    const timer = setTimeout(() => fail(texts.silent), waiting.timeoutMs)
    client.on('stanza', onStanza)
    client.send(request).catch(() => fail(texts.unsent))
  })
}

const conditionIn = (answer: Element) =>
  answer
    .getChild('error')
    ?.getChildElements()
    .find((child) => child.name !== 'text' && child.getNS() === NS_STANZAS)?.name

export interface CabinServiceContext {
  socket: XmppClient
  /** The full address of this device. */
  local: string
  account: string
  domain: string
  current: () => boolean
}

export function cabinServiceContext(): CabinServiceContext {
  const { client: socket, sameConnection } = captureSession()
  const local = getLocalJid()
  const domain = getDomain()
  if (!socket || !local || !domain || useSession.getState().conn !== 'online') throw new ServiceError(NO_SERVICE)
  const current = () => sameConnection() && getLocalJid() === local && useSession.getState().conn === 'online'
  return { socket, local, account: bareJid(local), domain, current }
}

export function assertCurrent(context: CabinServiceContext): void {
  if (!context.current()) throw new ServiceError(SESSION_CHANGED)
}

export function cabinListIq(context: CabinServiceContext, request: Element): Promise<Element> {
  const { socket, local, account, domain, current } = context
  const asked = request.attrs.to
  return requestAnswer(request, {
    client: socket,
    isCurrent: current,
    isFromAsked: ({ attrs: { from, to } }) =>
      (asked ? from === asked : !from || from === domain || from === account) && (!to || to === local),
    timeoutMs: LIST_MS,
    texts: {
      changed: SESSION_CHANGED,
      unsent: NO_SERVICE,
      refused: 'Сервер не передал данные кают',
      silent: 'Сервер не ответил на обновление списка',
    },
  })
}

/** Asks the room service; answers the element of that name in its answer. */
export async function queryGroupCabins(
  context: CabinServiceContext,
  name: string,
  attributes: Record<string, string> = {},
): Promise<Element | undefined> {
  const to = mucServiceHost(context.domain)
  const question = xml(name, { xmlns: GROUP_CABINS_NS, ...attributes })
  const answer = await cabinListIq(context, xml('iq', { type: 'get', to, id: newCabinListRequestId() }, question))
  assertCurrent(context)
  return answer.getChild(name, GROUP_CABINS_NS)
}

/** Whether a server said that it doesn't know such requests. */
export const isNotOffered = (error: unknown): boolean =>
  error instanceof ServiceError && ['service-unavailable', 'feature-not-implemented'].includes(error.condition ?? '')
