import type { CallSession } from '@/calls/lifecycle/callSession'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { noteUnheard } from '@/core/window/userAway'
import { onIncomingMessage, readIfViewed } from '@/xmpp/notify/notificationPolicy'

const TEXTS = { missed: '📞 Пропущенный звонок', 'no-answer': '📞 Не ответили', offer: '' }

/** Leaves a line in the chat about a call that didn't come about; `more` says why. Answers whether it stands there. */
export function noteCallEvent(
  peer: string,
  kind: keyof typeof TEXTS,
  more?: Partial<Pick<ChatMessage, 'id' | 'body' | 'ts' | 'place' | 'fromArchive' | 'omemoTrustHelp' | 'senderDevice'>>,
): boolean {
  const { jid, addMessage } = useSession.getState()
  if (!jid) return false
  const own = bareJid(jid)
  const mine = kind === 'no-answer'
  const [from, to] = mine ? [own, peer] : [peer, own]
  try {
    const told = { body: TEXTS[kind], ts: serverNow(), ...more }
    return addMessage({ id: makeId('callev'), from, to, mine, callEvent: kind, ...told })
  } catch (error) {
    log.warn('call', 'не записали событие звонка', error)
    return false
  }
}

/** One for each call, however many tabs and archives tell of it. */
export const missedLineId = (callId: string): string => `callev-${callId}`

/** Computers ring longer than phones: the call was taken after all. `caller`: only if he is the one who called. */
export function takeBackMissed(callId: string, caller?: string): void {
  const { messages, deleteMessageLocal } = useSession.getState()
  const id = missedLineId(callId)
  for (const list of Object.values(messages)) {
    const line = list.findLast((message) => message.id === id && message.callEvent === 'missed')
    if (line && line.from === (caller ?? line.from)) return deleteMessageLocal(line.from, line)
  }
}

/** It rang since `startedAt`, and nobody took it: whoever was out of the room learns of it as of a text. */
export function noteMissed({ id, peerJid, startedAt = 0 }: Partial<CallSession> & Pick<CallSession, 'id' | 'peerJid'>) {
  noteUnheard(startedAt)
  readIfViewed(peerJid)
  const isNoted = noteCallEvent(peerJid, 'missed', { id: missedLineId(id) })
  if (isNoted) void onIncomingMessage({ peerJid, body: TEXTS.missed, mine: false, fromArchive: false, inserted: true })
}
