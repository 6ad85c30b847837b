import { onTestFinished } from 'vitest'
import { NS } from '@/core/namespaces'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { handleMdsEvent } from '@/xmpp/markers/displayedSync'
import { encryption, eventTakers } from '@/xmpp/ports'
import { plug } from '@/xmpp/testing/plug'
import { sealAnswer } from '@/xmpp/testing/sealAnswer'

/** An encrypted message for tests, which needs no keys. */
export const sealed = (text: string): Element[] => [
  xml(
    'encrypted',
    { xmlns: NS.OMEMO },
    xml('header', { sid: '1' }, xml('key', { rid: '1' })),
    xml('payload', {}, text),
  ),
  xml('store', { xmlns: NS.HINTS }),
]

/** What encrypted messages say until the test ends: a blank says nothing, null stays closed. */
export const plugTexts = (read: (message: Element) => string | null | Promise<string | null>): void =>
  plug(encryption.decryptMessage, async (message) => {
    const text = await read(message)
    if (text === null) return { is: 'closed', why: 'broken', hint: '' }
    return text ? { is: 'text', text } : { is: 'nothing' }
  })

/** Lets tests encrypt and decrypt messages without keys, and handles read markers, until the test ends. */
export function plugMessaging(): void {
  plug(encryption.isReady, () => true)
  plug(encryption.canEncrypt, () => true)
  plug(encryption.getDeviceId, () => 1)
  plug(encryption.encryptMessage, (_to, text) => Promise.resolve(sealAnswer(...sealed(text))))
  plugTexts((message) => message.getChild('encrypted')?.getChildText('payload') ?? null)
  onTestFinished(eventTakers.join(handleMdsEvent))
}
