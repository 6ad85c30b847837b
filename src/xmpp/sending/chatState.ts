/* XEP-0085: Chat State Notifications */

import { perAccount } from '@/core/account/perAccount'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { isRoomJid } from '@/core/session/contactOf'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'

export type ChatState = 'composing' | 'paused' | 'active' | 'inactive'

const REPEAT_MS = 1500
const PAUSE_MS = 3000

/** The last state sent to each peer. */
const lastChatStates = perAccount(() => new Map<string, { state: ChatState; at: number }>())

/**
 * Tells a person that the user is typing, or has stopped. Never rejects, and sends nothing that the peer knows already.
 */
export async function sendChatState(peer: string, state: ChatState): Promise<void> {
  const client = getXmpp()
  const to = bareJid(peer)
  if (!client || isRoomJid(to) || !isKnownPerson(to)) return // rooms refuse it, and it reveals this device
  const last = lastChatStates().get(to)
  if (last?.state === state && Date.now() - last.at < REPEAT_MS) return
  if (state === 'paused' && last?.state !== 'composing') return
  lastChatStates().set(to, { state, at: Date.now() })
  try {
    await client.send(xml('message', { type: 'chat', to, id: makeId('cs') }, xml(state, { xmlns: NS.CHATSTATES })))
    log.debug('msg', 'chatstate sent', { to, state })
  } catch (error) {
    log.warn('msg', 'chatstate send failed', error)
  }
}

export interface TypingController {
  onInput(): void
  onSend(): void
  onBlur(): void
  dispose(): void
}

/** Turns what happens in one chat's composer into chat states. */
export function createTypingController(chat: string): TypingController {
  let composing = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const stopTyping = (state: ChatState) => {
    clearTimeout(timer)
    if (composing) void sendChatState(chat, state)
    composing = false
  }

  return {
    onInput() {
      if (!composing) void sendChatState(chat, 'composing')
      composing = true
      clearTimeout(timer)
      timer = setTimeout(() => stopTyping('paused'), PAUSE_MS)
    },
    onSend() {
      clearTimeout(timer)
      composing = false
      void sendChatState(chat, 'active')
    },
    onBlur: () => stopTyping('paused'),
    dispose: () => stopTyping('inactive'),
  }
}
