import { useState } from 'react'
import { copyMessage, copyOrTell, markedWords } from '@/chat/actions/copyMessage'
import { askToDeleteForEveryone, askToDeleteForMe } from '@/chat/actions/deleteMessages'
import { downloadAttachment } from '@/chat/actions/downloadAttachment'
import { editMessage } from '@/chat/actions/editMessage'
import { reactToMessage } from '@/chat/actions/reactToMessage'
import { resendMessage } from '@/chat/actions/sendAgain'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { QuickReactions } from '@/chat/messages/ReactionsBar'
import { allReactors } from '@/chat/messages/reactors'
import type { Point } from '@/chat/messages/rowContract'
import { downloadKeyOf } from '@/chat/messages/RowMedia'
import { useNames } from '@/core/chatprefs/chatName'
import { type ChatMessage, isWhisper } from '@/core/session/chatMessage'
import { messagePreviewText } from '@/core/session/messagePreview'
import { useSession } from '@/core/session/sessionStore'
import { asItStands } from '@/core/session/storedMessages'
import { ContextMenu, type ContextMenuItem } from '@/look/menu/ContextMenu'
import { useDownloadJobs } from '@/media/download/downloadJobs'

interface MessageMenuProps {
  peer: string
  isRoom: boolean
  message: ChatMessage
  at: Point
  onSelect: () => void
  onForward: () => void
  onMoreReactions: (at: Point) => void
  onClose: () => void
}

/** Everything that can be done with one message. */
export function MessageMenu({ peer, isRoom, message, at, ...then }: MessageMenuProps) {
  const { mine, mediaKind, mediaUrl } = message
  const downloadKey = downloadKeyOf(peer, message)
  const downloading = useDownloadJobs(({ jobs }) => downloadKey !== undefined && jobs.has(downloadKey))
  const [marked] = useState(() => markedWords(message)) // a press on the menu may end the selection
  const copy: ContextMenuItem = {
    id: 'copy',
    label: 'Копировать',
    icon: 'copy',
    onClick: () => void copyMessage(asItStands(peer, message), marked),
  }
  // On a phone nothing else tells whose they are: a tap on one adds the user's own.
  const reactors = useNames(() => allReactors(peer, useSession.getState().jid ?? '', message))
  const title = messagePreviewText(message)
  if (message.retracted) return <ContextMenu {...at} title={title} items={[copy]} onClose={then.onClose} />

  const items: (ContextMenuItem | false)[] = [
    mine &&
      message.receipt === 'failed' && {
        id: 'resend',
        label: 'Отправить снова',
        icon: 'refresh',
        onClick: () => resendMessage(message),
      },
    { id: 'select', label: 'Выбрать', icon: 'check', onClick: then.onSelect },
    { id: 'reply', label: 'Ответить', icon: 'reply', onClick: () => replyDraftStore.getState().setReply(message) },
    copy,
    mediaUrl !== undefined && {
      id: 'copy-link',
      label: 'Копировать ссылку',
      icon: 'globe',
      onClick: () => void copyOrTell(mediaUrl),
    },
    mediaUrl !== undefined && {
      id: 'download',
      label: downloading ? 'Скачивается' : 'Скачать',
      icon: 'attach',
      disabled: downloading,
      onClick: () => void downloadAttachment(peer, message),
    },
    { id: 'forward', label: 'Переслать', icon: 'forward', onClick: then.onForward },
    { id: 'react', label: 'Реакция', icon: 'emoji', onClick: () => then.onMoreReactions(at) },
    mine &&
      (!mediaKind || mediaKind === 'text') && {
        id: 'edit',
        label: 'Редактировать',
        icon: 'edit',
        onClick: () => editMessage(peer, message),
      },
    {
      id: 'delete-me',
      label: 'Удалить у меня',
      icon: 'trash',
      onClick: () => void askToDeleteForMe(peer, message),
    },
    (isRoom || mine) &&
      !isWhisper(message) && {
        id: isRoom ? 'moderate' : 'retract',
        label: isRoom ? 'Удалить у всех в группе' : 'Удалить у всех',
        icon: 'trash',
        danger: true,
        onClick: () => void askToDeleteForEveryone(peer, message, isRoom),
      },
  ]
  const header = (
    <>
      {reactors && <p className="menu-reactors">{reactors}</p>}
      <div className="menu-reactions">
        <QuickReactions
          onPick={(emoji) => {
            then.onClose()
            reactToMessage(peer, message, emoji)
          }}
          onMore={(point) => {
            then.onClose()
            then.onMoreReactions(point)
          }}
        />
      </div>
    </>
  )
  return (
    <ContextMenu
      {...at}
      title={title}
      items={items.filter((item) => item !== false)}
      header={header}
      onClose={then.onClose}
    />
  )
}
