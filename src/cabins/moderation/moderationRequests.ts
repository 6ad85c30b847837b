import { deviceSession } from '@/cabins/deviceSession'
import {
  CONFIRM_FIRST,
  errorCondition,
  isSpaceRoom,
  masterPasswordErrorText,
  secretElement,
  spaceContext,
  spaceRequest,
} from '@/cabins/head/headRequests'
import { forgetMasterPassword, masterPasswordOf, spaceHeadGeneration } from '@/cabins/head/masterPassword'
import { isBareJid } from '@/cabins/invites/inviteEnvelope'
import { requestAnswer, secretRequestId } from '@/cabins/service/serviceRequest'
import { bareJid } from '@/core/jid'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getDomain } from '@/xmpp/client/sessionRuntime'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'

const ANSWER_MS = 6000
const LONGEST_NICK = 256

export const moderationRequestId = (): string => secretRequestId('cmod-')

export function moderationIq(request: Element): Promise<Element> {
  const { local, socket, sameConnection } = deviceSession()
  const host = mucServiceHost()
  const isOurs = request.attrs.to === host && /^cmod-[0-9a-f]{48}$/.test(request.attrs.id ?? '')
  if (!socket || !local || !getDomain() || !isOurs) return Promise.reject(new Error('Сеанс модерации недоступен'))
  return requestAnswer(request, {
    client: socket,
    isCurrent: sameConnection,
    isFromAsked: ({ attrs }) => attrs.from === host && attrs.to === local,
    timeoutMs: ANSWER_MS,
    texts: {
      changed: 'Сеанс сменился',
      unsent: 'Нет связи с сервером модерации',
      refused: 'Сервер не подтвердил модерацию',
      silent: 'Проверка модерации не ответила',
    },
  })
}

/** Silences a person in the cabin for everybody, or lets him speak again. */
export async function setVoiceMuteByHead(jid: string, nick: string, target: string, mute: boolean): Promise<Element> {
  const { domain, who } = spaceContext()
  const { sameConnection } = deviceSession()
  const generation = spaceHeadGeneration()
  const password = masterPasswordOf(who)
  if (!password) throw new Error(CONFIRM_FIRST)
  const room = bareJid(jid)
  const isPerson = nick && nick.length <= LONGEST_NICK && isBareJid(target) && target === target.toLowerCase()
  if (!isSpaceRoom(room, domain) || !isPerson) throw new Error('Участник каюты не определён')
  const isStale = () => !sameConnection() || spaceHeadGeneration() !== generation
  const action = mute ? 'voice-mute' : 'voice-allow'
  try {
    const attributes = { action, room, nick, target }
    const answer = await moderationIq(spaceRequest(moderationRequestId(), attributes, secretElement(password)))
    if (!isStale()) return answer
  } catch (error) {
    if (!isStale()) {
      const condition = errorCondition(error)
      if (condition === 'not-authorized') forgetMasterPassword()
      const isOld = condition === 'not-acceptable'
      const text = isOld ? 'Для модерации обновите все приложения участников каюты' : masterPasswordErrorText(error)
      throw new Error(text, { cause: error })
    }
  }
  throw new Error('Сеанс сменился')
}
