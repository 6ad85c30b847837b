import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import { sealControl } from '@/crypto/control/sealControl'
import type { SendOptions } from '@/music/host/musicParty'
import { encodeMusicPayload } from '@/music/wire/encodeMusic'
import type { MusicMessage } from '@/music/wire/musicMessage'
import { captureSession } from '@/xmpp/client/captureSession'
import { xml } from '@/xmpp/client/createXmppClient'

/** Sends an encrypted message to the room that carries the music, or to one person there. */
export async function sendMusic(
  room: string,
  message: MusicMessage,
  { to, direct, isWanted, onLeaving }: SendOptions = {},
): Promise<void> {
  const { client, sameConnection } = captureSession()
  if (!client) throw new Error('Нет сети')
  const place = to && `${room}/${to}`
  const address = direct ?? place ?? room
  const type = place ? 'chat' : 'groupchat'
  const sealed = await sealControl('music', address, type, encodeMusicPayload(message), direct && place)
  if (!sameConnection()) throw new Error('Каюта или аккаунт сменились – действие отменено')
  if (isWanted?.() === false) throw new Error('Участники или ведущий сменились. Запрос отменён.')
  if (sealed.length === 0) return // nobody is there to hear it
  const hints = (place ? ['no-store', 'no-copy'] : ['no-store']).map((name) => xml(name, { xmlns: NS.HINTS }))
  const stanza = xml('message', { type, to: address, id: makeId('mu') }, ...sealed, ...hints)
  onLeaving?.()
  await client.send(stanza)
}
