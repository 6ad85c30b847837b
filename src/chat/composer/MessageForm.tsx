import { useEffect, useRef, useState } from 'react'
import { addComposerFiles, tooLargeText } from '@/chat/composer/addFiles'
import { AnswerToAll } from '@/chat/composer/AnswerToAll'
import { AttachmentPack } from '@/chat/composer/AttachmentPack'
import type { ComposerProps } from '@/chat/composer/Composer'
import { DirectOfferPanel } from '@/chat/composer/DirectOfferPanel'
import { MessageField } from '@/chat/composer/MessageField'
import { useHintProverb } from '@/chat/composer/pickHintProverb'
import { PlainLabel, PlainToggle } from '@/chat/composer/PlainMode'
import { RecordButton, type RecordMode } from '@/chat/composer/RecordButton'
import { RecordingBar } from '@/chat/composer/RecordingBar'
import { ReplyPreview } from '@/chat/composer/ReplyPreview'
import { directOffer, type DirectTransferOffer, sendAttachments } from '@/chat/composer/sendAttachments'
import { noteWordsChanged, sendOrReturn, sendWithoutEncryption } from '@/chat/composer/sendComposed'
import { UploadBar } from '@/chat/composer/UploadBar'
import { useDraftText } from '@/chat/composer/useDraftText'
import { useFieldFocus } from '@/chat/composer/useFieldFocus'
import { useFileDrop } from '@/chat/composer/useFileDrop'
import { usePlainMode } from '@/chat/composer/usePlainMode'
import { useRecordPress } from '@/chat/composer/useRecordPress'
import { useTyping } from '@/chat/composer/useTyping'
import type { VideoNote } from '@/chat/composer/useVideoNote'
import { useWindowRequests } from '@/chat/composer/useWindowRequests'
import { recordVoiceMessage, runningVoice, useVoice } from '@/chat/composer/voiceMessage'
import { flushChatDrafts } from '@/chat/drafts/chatDrafts'
import { putComposerDraftIfEmpty, type WritingPlace } from '@/chat/drafts/composerDraft'
import {
  addPendingAttachments,
  getPendingAttachments,
  goesWith,
  makePendingAttachment,
  maxAttachmentBytes,
  removePendingAttachment,
  takePendingAttachments,
  usePendingAttachments,
} from '@/chat/drafts/pendingAttachments'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { requestScrollToBottom } from '@/chat/text/chatEvents'
import type { AssistantDraftRequest } from '@/core/appBus'
import { userErrorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { sameBareJid } from '@/core/jid'
import { hapticMedium } from '@/core/mobile/haptics'
import { showToast } from '@/core/notify/toast'
import { isMobileShell } from '@/core/platform/detect'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { IconButton } from '@/look/controls/IconButton'
import { isCurrentFileOwner } from '@/media/outbox/fileOutbox'
import { StickerPicker } from '@/media/stickers/StickerPicker'
import type { StickerEntry } from '@/media/stickers/stickerStore'
import { stickerToSend } from '@/xmpp/sending/stickerToSend'
import './composer.css'

interface MessageFormProps extends ComposerProps {
  place: WritingPlace
  videoNote: VideoNote
  recordMode: RecordMode
  onRecordMode: (mode: RecordMode) => void
}

/** The composer of one chat; another chat gets another one. */
export function MessageForm({
  place,
  videoNote,
  recordMode,
  onRecordMode,
  to,
  autoFocus = true,
  placeholder,
  onTrustRequired,
}: MessageFormProps) {
  const { field, draft, filling, read, write } = useDraftText(place)
  const chooser = useRef<HTMLInputElement>(null)
  const [askingPlain, setAskingPlain] = useState(false)
  const [uploads, setUploads] = useState(0)
  const [hint, nextHint] = useHintProverb()
  const [offer, setOffer] = useState<DirectTransferOffer>()
  const [pickerOpen, setPickerOpen] = useState(false)
  const pickerButton = useRef<HTMLButtonElement>(null)
  const { reply, clearReply } = replyDraftStore()
  const pending = usePendingAttachments()
  const oneToOne = useSession(() => !isRoomJid(to))
  const plain = usePlainMode(place)
  const typing = useTyping(to)

  const recording = useVoice(({ running }) => running !== undefined)
  const [sentBefore] = useState(() => useVoice.getState().sending) // whoever comes back may write on meanwhile
  const sendingVoice = useVoice(({ sending: voice }) => voice?.chat === to && voice !== sentBefore)
  /** Files go one after another, and hold up no message. */
  const uploading = uploads > 0 || sendingVoice
  const occupied = askingPlain || uploading
  const going = pending.filter((attachment) => goesWith(to, attachment))
  const sendsPlain = plain.on && !reply && going.length === 0
  // What waits goes by itself, and leaves the microphone to the next one.
  const hasContent = !recording && (filling === 'words' || going.some(({ queued }) => !queued))
  const canSend = hasContent && !askingPlain && (filling === 'words' || !uploading)
  const isSaved = sameBareJid(to, place.owner)

  useEffect(() => replyDraftStore.getState().clearReply(), []) // it belongs to the chat that was open before
  const focusField = useFieldFocus(field, autoFocus, askingPlain || recording)

  function takeFiles(files: readonly File[]): void {
    if (files.length === 0 || !isCurrentFileOwner(place.owner)) return
    const direct = addComposerFiles(to, files)
    if (direct) setOffer(direct)
    focusField()
  }
  const drop = useFileDrop(takeFiles)

  const press = useRecordPress(() => {
    if (recordMode === 'video' && isMobileShell()) videoNote.record(to)
    else if (!runningVoice()) void recordVoiceMessage(place.owner, to)
  })

  useWindowRequests({
    onFocus: focusField,
    onAttach: () => chooser.current?.click(),
    onAssistantDraft(request: AssistantDraftRequest) {
      if (request.outcome !== 'unhandled' || !sameBareJid(request.owner, useSession.getState().jid)) return
      if (recording || askingPlain || videoNote.open || pickerOpen) request.outcome = 'busy'
      else if (sameBareJid(request.jid, to)) {
        const taken = !read() && putComposerDraftIfEmpty(place, request.text)
        request.outcome = taken ? 'accepted' : 'busy'
        if (taken) write(request.text)
      }
    },
  })

  function edit(next: string): void {
    write(next, { deferred: true })
    noteWordsChanged(to)
  }

  async function sendPlain(): Promise<void> {
    const written = read()
    const unchanged = () =>
      field.current?.value === written && !replyDraftStore.getState().reply && getPendingAttachments() === pending
    setAskingPlain(true)
    if ((await sendWithoutEncryption(place, written, unchanged)) && field.current?.value === written) {
      write('')
      typing.onSend()
      requestScrollToBottom()
    }
    setAskingPlain(false)
  }

  async function sendComposed(): Promise<void> {
    if (!canSend || !isCurrentFileOwner(place.owner)) return
    if (sendsPlain) return sendPlain()
    const tooLarge = going.find(({ size }) => size > maxAttachmentBytes)
    if (tooLarge) return showToast(tooLargeText(tooLarge))

    const written = read().trim()
    const attachments = uploading ? [] : takePendingAttachments(to)
    write('')
    clearReply()
    nextHint()
    requestScrollToBottom()
    focusField()
    if (written) {
      hapticMedium()
      void sendOrReturn(place, written, reply, (message) => {
        if (field.current && isCurrentFileOwner(place.owner)) onTrustRequired?.(to, message)
      })
    }
    typing.onSend()
    if (attachments.length === 0) return

    setUploads((count) => count + 1)
    const refused = await sendAttachments(place, attachments)
    if (refused && field.current) setOffer(refused)
    else if (refused) {
      const back = makePendingAttachment(refused.file, refused.name)
      addPendingAttachments([{ ...back, refused: { chat: to, messageId: makeId('m') } }])
    }
    if (!written) hapticMedium()
    setUploads((count) => count - 1)
  }

  async function sendSticker({ name, mime }: StickerEntry, image: Blob): Promise<void> {
    setUploads((count) => count + 1)
    try {
      const file = await stickerToSend(image, name, mime)
      const sticker = {
        file,
        name: file.name,
        mime: file.type,
        size: file.size,
        mode: 'auto',
        kind: 'sticker',
      } as const
      await sendAttachments(place, [sticker])
    } catch (error) {
      if (isCurrentFileOwner(place.owner)) showToast(userErrorText(error))
    }
    setUploads((count) => count - 1)
  }

  return (
    <div className="composer" {...drop.handlers}>
      {drop.over && <p className="composer-drop">Отпустите файлы для отправки</p>}
      <UploadBar chat={to} sending={uploading} />
      <RecordingBar drift={press.drift} openChat={to} />
      {reply && <ReplyPreview reply={reply} onCancel={clearReply} />}
      <AnswerToAll to={to} reply={reply} />
      {going.length > 0 && (
        <AttachmentPack
          attachments={going}
          disabled={occupied}
          onDirect={
            oneToOne
              ? (attachment) => {
                  removePendingAttachment(attachment)
                  void directOffer(attachment).then(setOffer)
                }
              : undefined
          }
        />
      )}
      {offer && <DirectOfferPanel place={place} offer={offer} onClose={() => setOffer(undefined)} />}
      {pickerOpen && (
        <StickerPicker
          anchor={pickerButton}
          onClose={() => setPickerOpen(false)}
          onEmoji={(emoji) => {
            edit(read() + emoji)
            typing.onEmoji()
          }}
          onSticker={(sticker, image) => void sendSticker(sticker, image)}
        />
      )}
      {plain.on && <PlainLabel encrypted={!sendsPlain} />}
      <form
        className="composer-box"
        onSubmit={(event) => {
          event.preventDefault()
          void sendComposed()
        }}
      >
        <IconButton
          icon="emoji"
          label="Смайлы и стикеры"
          ref={pickerButton}
          aria-expanded={pickerOpen}
          disabled={askingPlain || recording}
          onPointerDown={(event) => event.preventDefault()} // the focus comes back to the field
          onClick={() => setPickerOpen(!pickerOpen)}
        />
        {plain.allowed && (
          <PlainToggle on={plain.on} disabled={askingPlain || recording} onToggle={() => void plain.toggle()} />
        )}
        <MessageField
          ref={field}
          defaultValue={draft}
          empty={filling === 'empty'}
          hint={placeholder === undefined && !isSaved && !recording ? hint : undefined}
          placeholder={placeholder ?? (isSaved ? 'Заметка для себя…' : undefined)}
          disabled={recording}
          onText={(next) => {
            edit(next)
            typing.onText(next)
          }}
          onFiles={takeFiles}
          onEnter={() => void sendComposed()}
          onBlur={() => {
            flushChatDrafts()
            typing.onBlur()
          }}
        />
        <IconButton
          icon="attach"
          label="Файл"
          className="only-wide"
          disabled={occupied || recording}
          onClick={() => chooser.current?.click()}
        />
        <IconButton
          icon="poop"
          label="Кака: записать видео-ноту"
          className="only-wide"
          disabled={occupied || recording}
          onClick={() => videoNote.record(to)}
        />
        {hasContent ? (
          <IconButton
            type="submit"
            icon="send"
            label={sendsPlain ? 'Отправить без шифрования' : 'Отправить'}
            className="composer-send"
            disabled={!canSend}
            onPointerDown={(event) => event.preventDefault()} // leaves the focus, and a phone's keyboard, where it is
          />
        ) : (
          <RecordButton place={place} press={press} disabled={occupied} mode={recordMode} onMode={onRecordMode} />
        )}
        <input
          ref={chooser}
          type="file"
          multiple
          hidden
          onChange={({ target }) => {
            takeFiles([...(target.files ?? [])])
            target.value = ''
          }}
        />
      </form>
    </div>
  )
}
