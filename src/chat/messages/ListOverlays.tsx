import { type Dispatch, type SetStateAction, useEffect, useState } from 'react'
import { ForwardMenu } from '@/chat/actions/ForwardMenu'
import { MessageMenu } from '@/chat/actions/MessageMenu'
import { reactToMessage } from '@/chat/actions/reactToMessage'
import { ReactionPicker } from '@/chat/messages/ReactionPicker'
import type { Point, RowChat } from '@/chat/messages/rowContract'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'
import { Lightbox } from '@/media/players/Lightbox'
import { ProcessTraceDialog } from '@/media/trace/ProcessTraceDialog'
import { omemoDiagnosticId } from '@/xmpp/receiving/decryptDiagnostics'
import { recovery } from '@/xmpp/ports'

/** What lies over the list because of one message. */
export type ListOverlay =
  | { kind: 'menu' | 'forward' | 'reactions'; message: ChatMessage; at: Point }
  | { kind: 'image'; source: string; name: string | undefined }
  | { kind: 'trace'; key: string }

interface ListOverlaysProps {
  chat: RowChat
  messages: readonly ChatMessage[]
  overlay: ListOverlay
  onChange: Dispatch<SetStateAction<ListOverlay | undefined>>
  onSelect: (message: ChatMessage) => void
}

const below = ({ x, y }: Point): Point => ({ x: x + 12, y: y + 12 })

export function ListOverlays({ chat, messages, overlay, onChange, onSelect }: ListOverlaysProps) {
  const { peer, peerName, isRoom } = chat
  // Only itself: an item of the menu may have put something else in its place.
  const close = () => onChange((now) => (now === overlay ? undefined : now))
  switch (overlay.kind) {
    case 'menu': {
      const { message, at } = overlay
      return (
        <MessageMenu
          peer={peer}
          isRoom={isRoom}
          message={message}
          at={at}
          onSelect={() => onSelect(message)}
          onForward={() => onChange({ kind: 'forward', message, at: below(at) })}
          onMoreReactions={(point) => onChange({ kind: 'reactions', message, at: point })}
          onClose={close}
        />
      )
    }
    case 'forward':
      return <ForwardMenu peer={peer} peerName={peerName} message={overlay.message} at={overlay.at} onClose={close} />
    case 'reactions':
      return (
        <ReactionPicker
          {...overlay.at}
          onPick={(emoji) => reactToMessage(peer, overlay.message, emoji)}
          onClose={close}
        />
      )
    case 'image':
      return (
        <Lightbox
          src={overlay.source}
          alt={overlay.name}
          onStep={(by) => openBeside(overlay.source, by)}
          onClose={close}
        />
      )
    case 'trace': {
      const message = messages.find((each) => messageIdentity(each) === overlay.key)
      return message ? <DecryptionTrace chat={chat} message={message} onClose={close} /> : null
    }
  }
}

/** Photos load when they come into view: the list goes along, so that the one after the next is there in time. */
function openBeside(source: string, by: 1 | -1): void {
  const photos = [...document.querySelectorAll<HTMLElement>('.msg-image')]
  const open = photos.findIndex((photo) => photo.querySelector('img')?.src === source)
  const beside = open < 0 ? undefined : photos[open + by]
  beside?.scrollIntoView({ block: 'center' })
  beside?.click()
}

interface DecryptionTraceProps {
  chat: RowChat
  message: ChatMessage
  onClose: () => void
}

/** The steps of a decryption that failed. */
function DecryptionTrace({ chat, message, onClose }: DecryptionTraceProps) {
  const { account, peer } = chat
  const { id, mine, mucNick = '' } = message
  const [traceId, setTraceId] = useState<string>()
  useEffect(() => {
    let current = true
    void omemoDiagnosticId(account, peer, mine, mucNick, id).then((found) => {
      if (current) setTraceId(found)
    })
    return () => {
      current = false
    }
  }, [account, peer, mine, mucNick, id])
  if (!traceId) return null
  const state = recovery.stateOf(message)
  return <ProcessTraceDialog traceId={traceId} recovery={state === 'idle' ? undefined : state} onClose={onClose} />
}
