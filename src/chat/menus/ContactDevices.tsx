import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { closedFileIn } from '@/chat/composer/heldTexts'
import { bareJid, sameBareJid } from '@/core/jid'
import { reportLocalError } from '@/core/log/errorJournal'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { Late } from '@/look/controls/Late'
import { inDialog } from '@/look/dialogs/inDialog'

/** Opens the dialog: never for one's own devices, and with a held text only from the chat on screen. */
export function openOmemoDevices(peer: string, blockedMessage?: ChatMessage): void {
  const { jid, activeJid } = useSession.getState()
  if (!jid || !peer || sameBareJid(peer, jid)) return
  if (blockedMessage) {
    const { mine, from, to } = blockedMessage
    if (!mine || !sameBareJid(activeJid, peer) || !sameBareJid(from, jid) || !sameBareJid(to, peer)) return
  }
  const hasClosedFile = closedFileIn(bareJid(peer)) !== undefined
  patchChatScreen({ devicesRequest: { account: bareJid(jid), peerJid: bareJid(peer), blockedMessage, hasClosedFile } })
}

const close = () => patchChatScreen({ devicesRequest: null })

export const loadRequestedDevices = async () => (await import('@/chat/menus/RequestedDevices')).RequestedDevices

/** The dialog of `openOmemoDevices`. */
export function ContactDevices() {
  const request = useChatScreen((screen) => screen.devicesRequest)
  return (
    request && (
      <Late
        key={request.peerJid}
        load={loadRequestedDevices}
        props={{ request, close }}
        onFailure={() => reportLocalError('chats', 'screen')}
        frame={inDialog({ wide: true, title: 'Устройства OMEMO', onClose: close })}
      />
    )
  )
}
