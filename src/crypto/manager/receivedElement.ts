import { elText } from '@/core/elements'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import type { Element } from '@/xmpp/client/createXmppClient'

/** A key that the message holds for this device. */
export interface KeyForUs {
  prekey: boolean
  bodyB64: string
}

export interface ReceivedElement {
  senderDevice: number
  ivB64: string
  /** Missing in a mere key exchange. */
  payloadB64?: string
  keys: KeyForUs[]
  /** Every device that the message has a key for. */
  deviceIds: number[]
}

/** Why the element can't be read, as a text for the user's trace. */
type ElementDefect =
  | 'Не найден конверт OMEMO.'
  | 'В конверте OMEMO нет заголовка.'
  | 'В заголовке OMEMO нет данных для начала расшифровки.'

const withoutBlanks = (text: string) => text.replace(/\s/g, '')

export function readEncryptedElement(
  message: Element,
  account: string,
  thisDevice: number,
): ReceivedElement | ElementDefect {
  const encrypted = message.getChild('encrypted', NS.OMEMO) ?? message.getChild('encrypted')
  if (!encrypted) return 'Не найден конверт OMEMO.'
  const header = encrypted.getChild('header')
  if (!header) return 'В конверте OMEMO нет заголовка.'
  const senderDevice = Number(header.attrs.sid)
  const ivB64 = withoutBlanks(elText(header.getChild('iv')))
  if (!Number.isSafeInteger(senderDevice) || senderDevice < 1 || !ivB64)
    return 'В заголовке OMEMO нет данных для начала расшифровки.'

  const keys = header.getChildren('key')
  const ours = keys.filter(
    ({ attrs: { rid, jid } }) => Number(rid) === thisDevice && (jid === undefined || bareJid(jid) === account),
  )
  const payload = encrypted.getChild('payload')
  return {
    senderDevice,
    ivB64,
    payloadB64: payload && withoutBlanks(payload.text()),
    keys: ours.map((key) => ({
      prekey: key.attrs.prekey === 'true' || key.attrs.prekey === '1',
      bodyB64: withoutBlanks(key.text()),
    })),
    deviceIds: keys.map((key) => Number(key.attrs.rid)),
  }
}
