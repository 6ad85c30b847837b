import type { Element } from '@xmpp/client-core'
import type { ChatMessage } from '@/core/session/chatMessage'

/** What programs without OMEMO show in place of an encrypted message. */
export const FALLBACK_BODY = "I sent you an OMEMO encrypted message but your client doesn't seem to support that."
/** Shown for a message that couldn't be decrypted. */
export const OMEMO_UI_HINT = '🔒 Сообщение пока не открылось. Восстанавливаем защищённую связь.'
/** The same, where nothing is being mended: what it waits for, or that it waits in vain. */
export const CLOSED_HINTS = {
  notAllowed: '🔒 Когда автор это писал, он ещё не разрешил вам читать его сообщения.',
  deviceUnconfirmed: '🔒 Когда автор это писал, он ещё не подтвердил ваше устройство.',
  diskFull: '🔒 Сообщение откроется, когда на диске появится место.',
  otherTab: '🔒 Сообщение откроется, когда вы закроете другую вкладку с Tremzor и вернётесь сюда.',
  lost: '🔒 Сообщение зашифровано для ключей, которых на этом устройстве нет. Само оно не откроется.',
} as const

/** Most are older than this device: another one of the account may have them open. */
export const isBeyondOurKeys = ({ omemoError, body }: ChatMessage): boolean =>
  omemoError === true &&
  (body === CLOSED_HINTS.lost || body === CLOSED_HINTS.deviceUnconfirmed || body === OMEMO_UI_HINT)

/** Also true for the encrypted elements of neighbouring OMEMO versions. */
export const isOmemoMessage = (message: Element): boolean =>
  message.getChildren('encrypted').some((child) => {
    const namespace = child.attrs.xmlns ?? ''
    return !namespace || namespace.includes('axolotl') || namespace.includes('omemo')
  })

const FALLBACK_WORDINGS = [
  "doesn't seem to support",
  'does not support',
  'encrypted with OMEMO',
  FALLBACK_BODY.slice(0, 40),
]

/** Any program's notice that the real text is encrypted. */
export const omemoFallbackBody = (text: string | null | undefined): boolean =>
  Boolean(text?.includes('OMEMO') && FALLBACK_WORDINGS.some((wording) => text.includes(wording)))
