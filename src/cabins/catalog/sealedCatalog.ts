import { catalogAccount, catalogKeyForOpening, catalogKeyForSealing } from '@/cabins/catalog/catalogKey'
import { concatBytes, fromBase64, toBase64 } from '@/core/bytes'
import { bareJid } from '@/core/jid'

const IV_BYTES = 12
const LONGEST_NAME = 48

interface CatalogRoom {
  jid: string
  name: string
  /** The accounts that were given access. */
  members: string[]
  pin?: string
}

/** The cabins that this device knows by name. The server keeps a copy that it can't read. */
export interface RoomCatalog {
  rooms: CatalogRoom[]
}

export const isFourDigitPin = (text: unknown): text is string => typeof text === 'string' && /^\d{4}$/.test(text)

const withPin = (pin: unknown) => (isFourDigitPin(pin) ? { pin } : {})
const withoutResource = (jid: string) => jid.split('/', 1)[0]!

/** With that room replaced or added, at the end. */
export function withCatalogRoom({ rooms }: RoomCatalog, { jid, name, members, pin }: CatalogRoom): RoomCatalog {
  const room = withoutResource(jid)
  const entry = {
    jid: room,
    name: name.slice(0, LONGEST_NAME),
    members: [...new Set(members.map(withoutResource).filter(Boolean))],
    ...withPin(pin),
  }
  return { rooms: [...rooms.filter((other) => withoutResource(other.jid) !== room), entry] }
}

export const withoutCatalogRoom = ({ rooms }: RoomCatalog, room: string): RoomCatalog => ({
  rooms: rooms.filter(({ jid }) => bareJid(jid) !== bareJid(room)),
})

const gcm = (iv: Uint8Array<ArrayBuffer>, account: string) => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(`tremzor cabin catalog:${account}`),
})

export async function sealRoomCatalog(catalog: RoomCatalog, forAccount: string): Promise<string> {
  const account = catalogAccount(forAccount)
  const key = await catalogKeyForSealing(account)
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES))
  const text = new TextEncoder().encode(JSON.stringify(catalog))
  return toBase64(concatBytes(iv, new Uint8Array(await crypto.subtle.encrypt(gcm(iv, account), key, text))))
}

function readRoom(stored: unknown): CatalogRoom[] {
  const { jid, name, members, pin } = (stored ?? {}) as Record<string, unknown>
  if (typeof jid !== 'string') return []
  return [
    {
      jid,
      name: typeof name === 'string' ? name.slice(0, LONGEST_NAME) : '',
      members: Array.isArray(members) ? members.filter((member) => typeof member === 'string') : [],
      ...withPin(pin),
    },
  ]
}

/** Rejects when the text doesn't open, with a `CatalogKeyUnreadable` when it might another time. */
export async function unsealRoomCatalog(sealed: string, forAccount: string): Promise<RoomCatalog> {
  const account = catalogAccount(forAccount)
  const bytes = fromBase64(sealed)
  if (bytes.length <= IV_BYTES) return { rooms: [] }
  const key = await catalogKeyForOpening(account)
  const text = await crypto.subtle.decrypt(gcm(bytes.slice(0, IV_BYTES), account), key, bytes.slice(IV_BYTES))
  const stored = JSON.parse(new TextDecoder().decode(text)) as { rooms?: unknown } | null
  return { rooms: Array.isArray(stored?.rooms) ? stored.rooms.flatMap(readRoom) : [] }
}
