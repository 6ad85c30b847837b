import { bareJid, jidResource } from '@/core/jid'
import {
  authenticatedHandoverRequester,
  controlAge,
  isAuthenticatedControl,
  isDirectHandoverControl,
} from '@/crypto/control/openControl'
import { nickOf } from '@/music/session/cabinPeople'
import { cabinStay, musicsOf } from '@/music/session/cabinSession'
import { parseMusicPayload } from '@/music/wire/parseMusic'
import type { Element } from '@/xmpp/client/createXmppClient'
import { arrivedAt } from '@/xmpp/session/arrivalTimes'

/** Whoever asked a host that slept has another one by then: a pause would silence everybody. */
const STALE_MS = 15_000

/** Whether the message is about music; what wasn't encrypted is dropped. */
export function takeMusic(message: Element): boolean {
  const said = parseMusicPayload(message)
  if (!said) return false
  const { from, type } = message.attrs
  const stay = cabinStay()
  const music = stay && musicsOf(stay).find(({ room }) => room === bareJid(from))
  if (!music || !isAuthenticatedControl(message)) return true
  if (said.kind === 'cmd' && controlAge(message) > STALE_MS) return true
  const nick = jidResource(from)
  if (!nick || nick.toLowerCase() === nickOf(music.room).toLowerCase()) return true
  const way = { peer: authenticatedHandoverRequester(message), direct: isDirectHandoverControl(message) }
  music.hear(nick, said, {
    at: performance.timeOrigin + arrivedAt(message),
    ...(type === 'chat' && { private: way }),
  })
  return true
}
