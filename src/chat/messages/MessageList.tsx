/*
 * Draws one conversation and connects the parts that make it work. The messages from the props
 * lose the hidden ones, take on edits that still wait to be sent, and pass through `useStillEnd`;
 * the resulting `visible` is what scrolling, selection, repair and rows all work from, so they
 * agree on the same list. Rows report back through `actions`, which open an overlay, open
 * something within a row, or hand the work to other modules. A back step undoes these layers one
 * at a time, from the top down.
 */
import { memo, useEffect, useMemo, useState } from 'react'
import { copyMarked } from '@/chat/actions/copyMessage'
import { reactToMessage } from '@/chat/actions/reactToMessage'
import { downloadAttachment } from '@/chat/actions/downloadAttachment'
import { resendMessage, sendWithoutEncryption } from '@/chat/actions/sendAgain'
import { patchChatScreen } from '@/chat/chatScreenStore'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { useToday } from '@/chat/list/useToday'
import { ArchiveHeader } from '@/chat/messages/ArchiveHeader'
import { BeforeChange } from '@/chat/messages/BeforeChange'
import { ListOverlays, type ListOverlay } from '@/chat/messages/ListOverlays'
import { MessageRows } from '@/chat/messages/MessageRows'
import type { MessageHelp, RowActions, RowChat } from '@/chat/messages/rowContract'
import { SelectionBar } from '@/chat/messages/SelectionBar'
import { useSteadyFunctions, useSteadyRecord } from '@/chat/messages/steadyProps'
import { useDecryptRepair } from '@/chat/messages/useDecryptRepair'
import { type SearchTarget, useListScroll } from '@/chat/messages/useListScroll'
import { useMessageGestures } from '@/chat/messages/useMessageGestures'
import { useOpenInRow } from '@/chat/messages/useOpenInRow'
import { useSelection } from '@/chat/messages/useSelection'
import { useStillEnd } from '@/chat/messages/useStillEnd'
import { walkMessages } from '@/chat/messages/walkMessages'
import { bareJid } from '@/core/jid'
import { withoutHiddenMessages } from '@/core/protocol/hiddenBody'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoom as isRoomContact } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { messageIdentity } from '@/core/session/messageOrder'
import { withWaitingEdits } from '@/chat/messages/waitingChanges'
import { useSession } from '@/core/session/sessionStore'
import { useAllowedPeople } from '@/crypto/screens/recipientsReview'
import { addBackHandler } from '@/core/window/backNavigation'
import { Badge } from '@/look/controls/Badge'
import { IconButton } from '@/look/controls/IconButton'
import { useHistoryGaps } from '@/xmpp/archive/historyGaps'
import { QUICK_REACTION } from '@/xmpp/sending/emojiTables'
import './messages.css'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'

interface MessageListProps extends MessageHelp {
  /** As the session store keeps them, in order. */
  messages: readonly ChatMessage[]
  peerJid: string
  peerName: string
  /** What is searched for in this chat. */
  searchQuery?: string
  searchTarget?: SearchTarget | null
}

/** The messages of one conversation. Every chat and account starts afresh. */
export const MessageList = memo(function MessageList(props: MessageListProps) {
  // Without the resource, so signing in again under another one doesn't count as another account.
  const account = useSession((session) => bareJid(session.jid))
  // A changed key makes React discard the old component with its state, so no open menu, selection
  // or scroll position passes from one chat or account to another.
  return <Conversation key={`${account} ${bareJid(props.peerJid)}`} account={account} {...props} />
})

/** Whether the message is there and still couldn't be decrypted; its trace goes when it does. */
const isBroken = (messages: readonly ChatMessage[], key: string) =>
  messages.some((message) => message.omemoError && !message.retracted && messageIdentity(message) === key)

function Conversation({
  account,
  messages,
  peerJid: peer,
  peerName,
  searchQuery = '',
  searchTarget = null,
  onTrustRequired,
  onOmemoHelp,
  onJoinCabinInvite,
  joiningCabinInviteKey = null,
}: MessageListProps & { account: string }) {
  const changes = useTextOutbox((outbox) => outbox.changes)
  // Keeps the same array until the messages or the waiting changes differ, so a render for another
  // reason, such as an opened menu, doesn't look like new messages to the hooks below.
  const all = useMemo(() => withWaitingEdits(withoutHiddenMessages(messages), changes), [messages, changes])
  const { shown: visible, isHeld, onPointerDown } = useStillEnd(all)
  const isRoom = useSession((session) => isRoomContact(findContact(session.contacts, peer)))
  const absence = useSession((session) => findContact(session.contacts, peer)?.mucAbsence)
  // A query of spaces alone becomes empty and doesn't count as a search.
  const search = searchQuery.trim()
  const scroll = useListScroll({ peer, messages: visible, searching: search !== '', target: searchTarget, isHeld })
  const unread = useSession((session) => findContact(session.contacts, peer)?.unread ?? 0)
  // While the end is in view nothing is news, even if the store hasn't cleared its count yet.
  const news = scroll.seesEnd ? 0 : unread
  const allowedPeople = useAllowedPeople(account, peer)
  // True for a group whose members are known but where nobody has been allowed to read. With no
  // known members there is nobody to approve, so it stays false.
  const needsApproval = useSession(
    (session) => isRoom && allowedPeople.size === 0 && session.getMucMemberBareJids(peer).length > 0,
  )
  const selection = useSelection(peer, isRoom, visible)
  const { repair, requestCopy } = useDecryptRepair(account, peer, isRoom, visible)
  const [opened, setOverlay] = useState<ListOverlay>()
  // Derived at each render instead of being cleared: a trace disappears as soon as its message is
  // decrypted, deleted or gone, though `opened` still holds it. Code that asks what is on screen
  // must therefore use `overlay`, not `opened`.
  const overlay = opened?.kind === 'trace' && !isBroken(visible, opened.key) ? undefined : opened
  const gapAbove = useHistoryGaps((gaps) => gaps.below[bareJid(peer)])
  const inRow = useOpenInRow()
  const today = useToday()

  // Read without subscribing, so a changed reply draft doesn't by itself render the list again.
  const { setReply } = replyDraftStore.getState()
  // Closes the quick reactions first, since the choice may have been made there.
  const react = (message: ChatMessage, emoji: string) => {
    inRow.close()
    reactToMessage(peer, message, emoji)
  }
  const gestures = useMessageGestures({
    selecting: selection.selecting,
    textSeen: scroll.textSeen,
    layThere: scroll.layThere,
    openMenu: (message, at) => setOverlay({ kind: 'menu', message, at }),
    reply: setReply,
    toggleSelected: selection.toggle,
    doubleTap: (message) => react(message, QUICK_REACTION),
    // A toggle: a second separate tap on the same message closes its quick reactions.
    tap: (message) => inRow.toggle('reactions', message),
  })
  // The handlers are written anew at each render and close over its values. They reach the rows
  // through this wrapper, so `actions` can go into `chat` without counting as changed each time.
  const actions = useSteadyFunctions<RowActions>({
    ...gestures,
    showQuoted: scroll.showQuoted,
    openImage: (source, name) => setOverlay({ kind: 'image', source, name }),
    toggleReaders: (message) => inRow.toggle('readers', message),
    react,
    openReactionPicker: (message, at) => {
      // Two sets of reactions would otherwise be open at once, the quick ones in the row and the
      // full ones above the list.
      inRow.close()
      setOverlay({ kind: 'reactions', message, at })
    },
    // Keeps the key and not the message, so each render looks up the message's present state and
    // can tell when it is no longer broken.
    showTrace: (message) => setOverlay({ kind: 'trace', key: messageIdentity(message) }),
    download: (message) => void downloadAttachment(peer, message),
    resend: resendMessage,
    // The second argument tells whether the list is still on screen: React sets the ref to null on
    // unmounting, so it can be asked after a wait.
    sendWithoutEncryption: (message) => void sendWithoutEncryption(message, () => scroll.area.current !== null),
    requestCopy: (message) => void requestCopy(message),
    receiveHistory: () => patchChatScreen({ historyMove: 'receive' }),
  })
  const chat = useSteadyRecord<RowChat>({
    account,
    peer,
    peerName,
    isRoom,
    allowedPeople,
    absence,
    needsApproval,
    search,
    selecting: selection.selecting,
    actions,
    onTrustRequired,
    onOmemoHelp,
    onJoinCabinInvite,
    joiningCabinInviteKey,
  })

  const back = useSteadyFunctions({
    // Closes just the topmost layer per call: an overlay lies above what is open in a row, and
    // that above the selection. `false` says that there was nothing to close here.
    step: () => {
      if (overlay) setOverlay(undefined)
      else if (inRow.anything) inRow.close()
      else if (selection.selecting) selection.stop()
      else return false
      return true
    },
  })
  // The handler's place among the others depends on when it was added. With a steady `back` it is
  // added once per mount, and the function returned by `addBackHandler` takes it away again.
  useEffect(() => addBackHandler(() => back.step()), [back])

  return (
    <div className="msgs">
      {selection.selecting && (
        <SelectionBar
          count={selection.keys.size}
          isRoom={isRoom}
          progress={selection.progress}
          onAll={selection.selectAll}
          onDeleteForMe={() => void selection.deleteForMe()}
          onDeleteForEveryone={() => void selection.deleteForEveryone()}
          onClose={selection.stop}
        />
      )}
      <div
        ref={scroll.area}
        className={`msgs-area${selection.selecting ? ' msgs-selecting' : ''}`}
        role="log"
        aria-label="Сообщения"
        tabIndex={0}
        onKeyDown={walkMessages}
        onCopy={copyMarked}
      >
        <div
          ref={scroll.content}
          className="msgs-content"
          onPointerDown={onPointerDown}
          onClickCapture={gestures.onClickCapture}
        >
          <ArchiveHeader
            peer={peer}
            empty={visible.length === 0}
            hasReaders={allowedPeople.size > 0}
            onLoad={() => void scroll.loadOlder()}
          />
          <BeforeChange look={scroll.beforeChange}>
            <MessageRows
              messages={visible}
              first={scroll.first}
              end={scroll.end}
              chat={chat}
              today={today}
              repair={repair}
              selectedKeys={selection.keys}
              unreadKey={scroll.unreadKey}
              foundKey={searchTarget?.messageKey}
              reactingKey={inRow.keyOf('reactions')}
              readersKey={inRow.keyOf('readers')}
              gapAbove={gapAbove}
            />
          </BeforeChange>
        </div>
      </div>
      {(scroll.away || news > 0) && (
        <IconButton
          floating
          className="msgs-to-end"
          icon="arrow-down"
          label={`В конец диалога${news > 0 ? `, непрочитанных: ${news}` : ''}`}
          onClick={scroll.goToEnd}
        >
          <Badge count={news} label="непрочитанных" />
        </IconButton>
      )}
      {overlay && (
        <ListOverlays
          chat={chat}
          messages={visible}
          overlay={overlay}
          onChange={setOverlay}
          onSelect={(message) => {
            // What was open in a row belongs to single messages and would stay open among the rows
            // being selected.
            inRow.close()
            selection.start(message)
          }}
        />
      )}
    </div>
  )
}
