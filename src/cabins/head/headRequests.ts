import { deviceSession } from '@/cabins/deviceSession'
import {
  forgetMasterPassword,
  holdMasterPassword,
  isSpaceHeadUnlocked,
  masterPasswordOf,
  nextSpaceHeadGeneration,
  spaceHeadGeneration,
} from '@/cabins/head/masterPassword'
import { makeId } from '@/core/ids'
import { bareJid, CABIN_ROOM_PREFIX } from '@/core/jid'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getDomain, getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'

const SPACE_NS = 'urn:tremzor:space:0'
const MASTER_PASSWORD_MAX = 200
const LONGEST_LOCAL_PART = 128
export const CONFIRM_FIRST = 'Сначала подтвердите мастер-пароль в паспорте'

export function masterPasswordProblem(text: string): string | null {
  if (!text) return 'Введите мастер-пароль'
  if (text.length > MASTER_PASSWORD_MAX) return 'Мастер-пароль слишком длинный'
  return /^[!-~]+$/.test(text) ? null : 'Мастер-пароль – только английские буквы, цифры и символы'
}

type SpaceRole = 'owner' | 'head' | 'denied'
/** As what the user may remove a cabin. */
export function spaceRole(isOwner: boolean, isHead: boolean): SpaceRole {
  if (isOwner) return 'owner'
  return isHead ? 'head' : 'denied'
}

export function isSpaceRoom(room: string, domain: string): boolean {
  const [local = '', host, ...rest] = bareJid(room).split('@')
  const isCabin = local.startsWith(CABIN_ROOM_PREFIX) && local.length <= LONGEST_LOCAL_PART
  return isCabin && rest.length === 0 && Boolean(domain) && host === mucServiceHost(domain).toLowerCase()
}

const CONDITIONS = [
  'service-unavailable',
  'not-authorized',
  'resource-constraint',
  'policy-violation',
  'item-not-found',
  'bad-request',
  'forbidden',
  'network',
]

export function errorCondition(error: unknown): string | undefined {
  const { condition, message } = (error ?? {}) as { condition?: unknown; message?: unknown }
  if (typeof condition === 'string' && condition) return condition
  return CONDITIONS.find((known) => typeof message === 'string' && message.includes(known))
}

const NO_PASSWORD_YET = 'На сервере ещё нет мастер-пароля'
const TOO_MANY = 'Слишком много попыток. Подождите и введите мастер-пароль снова.'
const REFUSED = 'Сервер не принял запрос главы'
const ERROR_TEXTS = new Map([
  ['network', 'Нет сети'],
  ['service-unavailable', NO_PASSWORD_YET],
  ['feature-not-implemented', NO_PASSWORD_YET],
  ['not-authorized', 'Мастер-пароль не подошёл'],
  ['resource-constraint', TOO_MANY],
  ['policy-violation', TOO_MANY],
  ['item-not-found', 'Такой каюты на сервере уже нет'],
  ['forbidden', REFUSED],
  ['bad-request', REFUSED],
])

export const masterPasswordErrorText = (error: unknown): string =>
  ERROR_TEXTS.get(errorCondition(error) ?? '') ?? 'Сервер не подтвердил мастер-пароль'

const offline = () => Object.assign(new Error('Нет сети'), { condition: 'network' })

export function spaceContext(): { domain: string; who: string } {
  const domain = getDomain()
  const who = bareJid(getLocalJid())
  if (!domain || !who) throw offline()
  return { domain, who }
}

async function spaceIq(iq: Element): Promise<Element> {
  const client = getXmpp()
  if (!client) throw offline()
  return client.iqCaller.request(iq)
}

/** A request to the space's room service; the password travels inside. */
export function spaceRequest(id: string, attributes: Record<string, string>, ...children: Element[]): Element {
  const space = xml('space', { xmlns: SPACE_NS, ...attributes }, ...children)
  return xml('iq', { type: 'set', to: mucServiceHost(spaceContext().domain), id }, space)
}

export const secretElement = (password: string): Element => xml('secret', {}, password)

/** The user says that he heads the space. */
export async function unlockSpaceHead(typed: string): Promise<void> {
  const password = typed.trim()
  const problem = masterPasswordProblem(password)
  if (problem) throw new Error(problem)
  const { who } = spaceContext()
  const { sameConnection } = deviceSession()
  const generation = nextSpaceHeadGeneration()
  try {
    await spaceIq(spaceRequest(makeId('tre'), { action: 'unlock' }, secretElement(password)))
  } catch (error) {
    throw new Error(masterPasswordErrorText(error), { cause: error })
  }
  if (!sameConnection() || spaceHeadGeneration() !== generation) throw new Error('Сеанс сменился')
  holdMasterPassword(password, who)
}

/** Removes any cabin of the space. */
export async function destroyCabinAsHead(jid: string): Promise<void> {
  const { domain, who } = spaceContext()
  const room = bareJid(jid)
  const password = masterPasswordOf(who)
  if (!password) {
    if (isSpaceHeadUnlocked()) forgetMasterPassword()
    throw new Error(CONFIRM_FIRST)
  }
  if (!isSpaceRoom(room, domain)) throw new Error('Это не каюта этого пространства')
  const reason = xml('reason', {}, 'Каюту удалил глава пространства')
  try {
    await spaceIq(spaceRequest(makeId('spd'), { action: 'destroy', room }, secretElement(password), reason))
  } catch (error) {
    if (errorCondition(error) === 'not-authorized') forgetMasterPassword()
    throw new Error(masterPasswordErrorText(error), { cause: error })
  }
}
