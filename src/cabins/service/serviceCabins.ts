import {
  assertCurrent,
  type CabinServiceContext,
  cabinServiceContext,
  isNotOffered,
  queryGroupCabins,
  ServiceError,
} from '@/cabins/service/serviceRequest'
import type { Element } from '@/xmpp/client/createXmppClient'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'

const LONGEST_NAME = 1024
const LONGEST_JID = 3071
const UUID = '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}'
const PRIVATE_LOCAL = new RegExp(`^music-${UUID}$`)
const CIRCLE_LOCAL = new RegExp(`^music-circle-${UUID}$`)

function isAt(jid: string, domain: string, local: RegExp): boolean {
  const parts = jid.split('@')
  return parts.length === 2 && parts[1] === domain && local.test(parts[0]!)
}

const isCircleCabinJid = (jid: string, serviceHost: string): boolean => isAt(jid, serviceHost, CIRCLE_LOCAL)

/** The entries by address. A list is taken whole or not at all: null when one entry isn't as it must be. */
function readWhole(
  list: Element | undefined,
  entryName: string,
  isValid: (jid: string, entry: Element) => boolean,
): Map<string, Element> | null {
  const entries = list?.getChildElements()
  if (!entries) return null
  const byJid = new Map<string, Element>()
  for (const entry of entries) {
    const { jid } = entry.attrs
    if (entry.name !== entryName || !jid || byJid.has(jid) || !isValid(jid, entry)) return null
    byJid.set(jid, entry)
  }
  return byJid
}

/** Null when the service doesn't know such lists. */
async function queryIfOffered(context: CabinServiceContext, name: string): Promise<{ list?: Element } | null> {
  try {
    return { list: await queryGroupCabins(context, name) }
  } catch (error) {
    if (context.current() && isNotOffered(error)) return null
    throw error
  }
}

/** The rooms of the account's own cabins; null when the service doesn't list them. */
export async function fetchPrivateCabins(): Promise<ReadonlySet<string> | null> {
  const context = cabinServiceContext()
  const answer = await queryIfOffered(context, 'private-cabins')
  if (!answer) return null
  const host = mucServiceHost(context.domain)
  const cabins = readWhole(answer.list, 'cabin', (jid) => isAt(jid, host, PRIVATE_LOCAL))
  if (!cabins) throw new ServiceError('Список приватных кают недоступен')
  return new Set(cabins.keys())
}

const isCabinName = (name = '') =>
  name.trim() !== '' &&
  name.length <= LONGEST_NAME &&
  Array.from(name).every((character) => character >= ' ' && character !== '\u007F')

/** The names of the circles' cabins by room; null when the service doesn't list them. */
export async function fetchCircleCabins(): Promise<ReadonlyMap<string, string> | null> {
  const context = cabinServiceContext()
  const answer = await queryIfOffered(context, 'cabins')
  if (!answer) return null
  const host = mucServiceHost(context.domain)
  const isValid = (jid: string, { attrs }: Element) => isCircleCabinJid(jid, host) && isCabinName(attrs.name)
  const cabins = readWhole(answer.list, 'cabin', isValid)
  if (!cabins) throw new ServiceError('Список кают кругов недоступен')
  return new Map(Array.from(cabins, ([jid, { attrs }]) => [jid, attrs.name!]))
}

/** Who belongs to the cabin's circle; the account always does. */
export async function fetchCircleCabinAccess(room: string): Promise<ReadonlySet<string>> {
  const context = cabinServiceContext()
  if (!isCircleCabinJid(room, mucServiceHost(context.domain))) throw new ServiceError('Каюта не найдена')
  const access = await queryGroupCabins(context, 'access', { room })
  assertCurrent(context)
  const isMember = (jid: string) =>
    jid.length <= LONGEST_JID && jid === jid.toLowerCase() && isAt(jid, context.domain, /^[^\s/]+$/)
  const members = access?.attrs.room === room ? readWhole(access, 'member', isMember) : null
  if (!members) throw new ServiceError('Список участников круга недоступен')
  if (!members.has(context.account)) throw new ServiceError('Нет доступа к каюте круга')
  return new Set(members.keys())
}
