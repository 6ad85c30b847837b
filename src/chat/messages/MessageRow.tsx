import { FROM_REFUSED } from '@/xmpp/notify/notificationTexts'
import { memo, type ReactNode, useState } from 'react'
import { highlightMatches } from '@/chat/list/highlightMatches'
import { messageMatchesQuery } from '@/chat/list/messageSearch'
import { deliveryState } from '@/chat/messages/deliveryState'
import { isFromRefused, isUnproven } from '@/chat/messages/messageEncryption'
import { Nick, useNameInRoom } from '@/chat/messages/Nick'
import { Quote } from '@/chat/messages/Quote'
import { ReactionsBar } from '@/chat/messages/ReactionsBar'
import { chatPlaces } from '@/chat/ports'
import type { MessageRowProps } from '@/chat/messages/rowContract'
import { RowMedia } from '@/chat/messages/RowMedia'
import { RowNotices } from '@/chat/messages/RowNotices'
import { Readers, RowStamp } from '@/chat/messages/RowStamp'
import { spokenRow } from '@/chat/messages/spokenRow'
import { DeletionNotice } from '@/chat/messages/waitingChanges'
import { linkifyText } from '@/chat/text/linkify'
import { isSmallTextLink } from '@/chat/text/smallTextLink'
import { localPart } from '@/core/jid'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import { type ChatMessage, isWhisper } from '@/core/session/chatMessage'
import { messageDomId, messageIdentity, senderOf } from '@/core/session/messageOrder'
import { isOwnName, writerInRoom } from '@/core/session/roomAuthor'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { DELETED } from '@/core/session/withoutQuotes'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'

type PartProps = Pick<MessageRowProps, 'chat' | 'message'>

function Author({ chat, message }: PartProps) {
  const nick = message.mucNick ?? ''
  // Anybody can enter under the name of a friend, or take it later, while that one is away.
  const address = useSession((session) => writerInRoom(session, chat.peer, message))
  const name = useNameInRoom(chat.peer, message) || chat.peerName || localPart(message.from)
  const isKnown = chat.allowedPeople.has(address) && (name !== nick || isOwnName(nick, address))
  return (
    <div className="msg-author">
      <Nick room={chat.peer} nick={nick || name} name={name} />
      {!isKnown && (address || chat.allowedPeople.size > 0) && <small>{address || 'адрес неизвестен'}</small>}
    </div>
  )
}

/** As long as one of our own can be. A text of a megabyte would hold up the window for half a minute. */
const SHOWN_AT_ONCE = 20_000

/** Between words: for one long Hebrew or Arabic text the browser needs a time that grows with the square of its length. */
const PIECES = /[^]{1,200}(?:\s|$)|[^]{1,200}/gu

const inPieces = (words: ReactNode): ReactNode =>
  Array.isArray(words) ? words.map(inPieces) : typeof words === 'string' ? words.match(PIECES) : words

/** What the message says in words: its text, or the caption of its attachment. */
function wordsOf(message: ChatMessage, search: string, length: number): ReactNode {
  const { mediaKind, mediaUrl } = message
  const body = message.body.slice(0, length)
  const marked = (words: string) => highlightMatches(words, search)
  if (!mediaKind || mediaKind === 'text' || isSmallTextLink(message)) return linkifyText(body || mediaUrl || '', marked)
  if (mediaKind === 'sticker' || mediaKind === 'videonote' || /^(http|aesgcm:)/.test(body)) return null
  return marked(body)
}

/** A few emoji and nothing else show large. */
const FEW_EMOJI = /^(?:\p{RI}{2}|\p{ExtPict}(?:[\p{EMod}\u{FE0F}]|\u{200D}\p{ExtPict})*){1,3}$/u

/** Its presses aren't those of the message around it. */
function BubbleControl({ children }: { children: ReactNode }) {
  return (
    <span
      className="msg-control"
      onDoubleClick={(event) => event.stopPropagation()}
      onTouchStart={(event) => event.stopPropagation()}
      onClick={(event) => event.stopPropagation()}
    >
      {children}
    </span>
  )
}

function InviteButton({ chat, message }: PartProps) {
  const joining = chat.joiningCabinInviteKey === messageIdentity(message)
  return (
    <BubbleControl>
      <Button
        icon="room"
        kind="filled"
        disabled={Boolean(chat.joiningCabinInviteKey)}
        busy={joining}
        onClick={() => chat.onJoinCabinInvite?.(message)}
      >
        {joining ? 'Подключаемся…' : 'Войти в каюту'}
      </Button>
    </BubbleControl>
  )
}

interface ContentProps extends PartProps {
  words: ReactNode
  /** Shows the next part of a long text. */
  onMore?: () => void
}

function Content({ chat, message, words, onMore }: ContentProps) {
  const refused = useSettings(() => isFromRefused(message))
  if (message.retracted) return <em className="msg-text">{words}</em>
  const invited = !chat.selecting && !chat.isRoom && !message.mine && message.encrypted && !message.omemoError
  return (
    <>
      {isUnproven(message, chat.isRoom) && (
        <div className="msg-unproven" title="Проверьте отправителя">
          <Icon name="unlock" size={12} /> Без шифрования · возможна подмена
        </div>
      )}
      {isWhisper(message) && (
        <div className="msg-unproven" title="Ваш ответ увидит вся группа">
          <Icon name="contact" size={12} /> Написано только вам
        </div>
      )}
      {refused && (
        <div className="msg-unproven">
          <Icon name="warning" size={12} /> {FROM_REFUSED}
        </div>
      )}
      {message.replyToId && <Quote chat={chat} message={message} />}
      <RowMedia chat={chat} message={message} />
      {words && <span className={`msg-text${FEW_EMOJI.test(message.body) ? ' msg-emoji' : ''}`}>{words}</span>}
      {words && onMore && (
        <BubbleControl>
          <Button small onClick={onMore}>
            Показать дальше
          </Button>
        </BubbleControl>
      )}
      {invited && message.cabinInvite && chat.onJoinCabinInvite && <InviteButton chat={chat} message={message} />}
      {message.callEvent && message.callEvent !== 'offer' && !chat.selecting && (
        <BubbleControl>
          <chatPlaces.CallBack peer={message.mine ? message.to : message.from} />
        </BubbleControl>
      )}
    </>
  )
}

/** One message, with everything that explains it or acts on it. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { chat, message, followUp, followed, found, selected, reacting, readersOpen, repair, closed } = props
  const { id, mine, retracted } = message
  const { isRoom, absence, needsApproval, actions } = chat
  const change = useTextOutbox((outbox) => (mine ? outbox.changes[id] : undefined))
  const edit = change?.change.kind === 'edit' ? change : undefined // a deletion has its own notice
  const phase = useTextOutbox((outbox) => (mine ? outbox.phase[id] : undefined)) ?? edit?.phase
  const held = useTextOutbox((outbox) => {
    if (!mine || isRoom || retracted || isSignalModeMessage(message)) return undefined
    if (outbox.trustPending[id] && chat.onTrustRequired) return 'trust'
    return outbox.plaintextCandidates[id] ? 'plain' : undefined
  })
  const state =
    held === 'trust' ? undefined : deliveryState(message, { isGroup: isRoom, absence, needsApproval, phase })
  const [length, setLength] = useState(SHOWN_AT_ONCE)
  const isShort = closed !== undefined && !closed.includes('reason')
  const words = retracted ? DELETED : isShort ? '🔒' : inPieces(wordsOf(message, chat.search, length))
  const showMore = message.body.length > length ? () => setLength(length + SHOWN_AT_ONCE) : undefined
  const classes = [
    'msg',
    message.callEvent && 'msg-call',
    mine && 'msg-own',
    isRoom && 'msg-in-room',
    followUp && 'msg-follow',
    followed && 'msg-followed',
    chat.search && messageMatchesQuery(message, chat.search) && 'msg-match',
    found && 'msg-found',
    selected && 'msg-selected',
    change?.change.kind === 'retract' && 'msg-leaving',
    reacting && 'msg-reacting',
    isShort && 'msg-closed',
  ]
  return (
    <div
      id={messageDomId(message)}
      className={classes.filter(Boolean).join(' ')}
      role="article"
      aria-label={spokenRow(chat, message, state)}
      tabIndex={-1}
      data-msg-id={id}
      data-one-press={chat.selecting || undefined}
      data-crypto-protocol={message.cryptoProtocol}
      data-msg-key={messageIdentity(message)}
      data-msg-from={senderOf(message)}
      data-msg-jid={message.from}
      onPointerDown={(event) => actions.onPointerDown(event, message)}
      onContextMenu={(event) => actions.onContextMenu(event, message)}
      onTouchStart={(event) => actions.onTouchStart(event, message)}
      onTouchMove={(event) => actions.onTouchMove(event, message)}
      onTouchEnd={actions.onTouchEnd}
      onTouchCancel={actions.onTouchEnd}
      onClick={(event) => actions.onClick(event, message)}
    >
      {chat.selecting && (
        <span className="msg-pick" role="checkbox" aria-checked={selected} aria-label="Выбрано">
          {selected && <Icon name="check" size={14} />}
        </span>
      )}
      <div
        className={`msg-bubble${words ? '' : ' msg-wordless'}`}
        onDoubleClick={(event) => actions.onDoubleClick(event, message)}
      >
        {isRoom && !mine && !followUp && <Author chat={chat} message={message} />}
        <Content chat={chat} message={message} words={words} onMore={showMore} />
        <RowStamp chat={chat} message={message} state={state} readersOpen={readersOpen} />
      </div>
      {readersOpen && <Readers chat={chat} message={message} />}
      <div className="msg-notices">
        {change?.change.kind === 'retract' && <DeletionNotice chat={chat} message={message} waiting={change} />}
        <RowNotices
          chat={chat}
          message={message}
          repair={repair}
          closed={closed}
          state={state}
          waitsForTrust={held === 'trust'}
          maySendPlain={held === 'plain'}
        />
      </div>
      {!retracted && <ReactionsBar chat={chat} message={message} reacting={reacting} />}
    </div>
  )
})
