import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { geoAskId, geoMessage } from '@/media/location/geoElements'
import { geoGeneration, useGeoSession } from '@/media/location/geoSession'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { control } from '@/xmpp/ports'

/** A position goes out only while the user shares it with this very chat. */
function isStillMeant(chat: string, { name, attrs }: Element): boolean {
  const link = useGeoSession.getState()
  return name !== 'geo-pos' || (link?.mySharing === true && link.peer === chat && link.session === attrs.session)
}

/** Sends one element of the GPS link, encrypted. Throws with a text for the user. */
export async function sendGeoControl(chat: string, element: Element): Promise<void> {
  const { client, account, sameConnection } = captureSession()
  const started = geoGeneration()
  if (!client || !account) throw new Error('Нет сети')
  const check = () => {
    const same = sameConnection() && geoGeneration() === started
    if (!same || !isStillMeant(chat, element)) throw new Error('Передача GPS отменена')
  }
  check()
  const type = isRoom(contactOf(chat)) ? 'groupchat' : 'chat'
  const sealed = await control.seal('geo', chat, type, element)
  check()
  const id = element.name === 'geo-ask' ? geoAskId(element.attrs.session ?? '') : undefined
  await client.send(geoMessage(chat, type, sealed, id))
}
