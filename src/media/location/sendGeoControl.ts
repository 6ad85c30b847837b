import { isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { geoMessage } from '@/media/location/geoElements'
import { geoGeneration, useGeoSession } from '@/media/location/geoSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import { control } from '@/xmpp/ports'

/** A position goes out only while the user shares it with this very chat. */
function isStillMeant(chat: string, { name, attrs }: Element): boolean {
  const link = useGeoSession.getState()
  return name !== 'geo-pos' || (link?.mySharing === true && link.peer === chat && link.session === attrs.session)
}

/** Sends one element of the GPS link, sealed. Throws with a text for the user. */
export async function sendGeoControl(chat: string, element: Element): Promise<void> {
  const client = getXmpp()
  const local = getLocalJid()
  const started = geoGeneration()
  if (!client || !local) throw new Error('Нет сети')
  const check = () => {
    const same = getXmpp() === client && getLocalJid() === local && geoGeneration() === started
    if (!same || !isStillMeant(chat, element)) throw new Error('Передача GPS отменена')
  }
  check()
  const type = isRoom(findContact(useSession.getState().contacts, chat)) ? 'groupchat' : 'chat'
  const sealed = await control.seal('geo', chat, type, element)
  check()
  await client.send(geoMessage(chat, type, sealed))
}
