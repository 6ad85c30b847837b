import { useEffect, useRef, useState } from 'react'
import { addComposerFiles, tooLargeText } from '@/chat/composer/addFiles'
import { AnswerToAll } from '@/chat/composer/AnswerToAll'
import { AttachmentPack } from '@/chat/composer/AttachmentPack'
import type { ComposerProps } from '@/chat/composer/Composer'
import { DirectOfferPanel } from '@/chat/composer/DirectOfferPanel'
import { noteHeldText, useHeldQuestion } from '@/chat/composer/heldTexts'
import { MessageField } from '@/chat/composer/MessageField'
import { useHintProverb } from '@/chat/composer/pickHintProverb'
import { PlainLabel, PlainToggle } from '@/chat/composer/PlainMode'
import { RecordButton, type RecordMode } from '@/chat/composer/RecordButton'
import { RecordingBar } from '@/chat/composer/RecordingBar'
import { ReplyPreview } from '@/chat/composer/ReplyPreview'
import { addressed, sendTogether } from '@/chat/composer/sendAttachments'
import { noteWordsChanged, takeReply, sendOrReturn, sendComposedInClear } from '@/chat/composer/sendComposed'
import { UploadBar } from '@/chat/composer/UploadBar'
import { useDraftText } from '@/chat/composer/useDraftText'
import { useFieldFocus } from '@/chat/composer/useFieldFocus'
import { useFileDrop } from '@/chat/composer/useFileDrop'
import { usePlainMode } from '@/chat/composer/usePlainMode'
import { useRecordPress } from '@/chat/composer/useRecordPress'
import { useRestingMouse } from '@/chat/composer/useRestingMouse'
import { useTyping } from '@/chat/composer/useTyping'
import type { VideoNote } from '@/chat/composer/useVideoNote'
import { useWindowRequests } from '@/chat/composer/useWindowRequests'
import { recordVoiceMessage, runningVoice, useVoice } from '@/chat/composer/voiceMessage'
import { flushChatDrafts } from '@/chat/drafts/chatDrafts'
import { putComposerDraftIfEmpty, type WritingPlace } from '@/chat/drafts/composerDraft'
import {
  getPendingAttachments,
  maxAttachmentBytes,
  takePendingAttachments,
  usePendingAttachments,
} from '@/chat/drafts/pendingAttachments'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { requestScrollToBottom } from '@/chat/text/chatEvents'
import { useCardOverChat } from '@/chat/ports'
import type { AssistantDraftRequest } from '@/core/appBus'
import { useChatName } from '@/core/chatprefs/chatName'
import { userErrorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { sameBareJid } from '@/core/jid'
import { hapticMedium } from '@/core/mobile/haptics'
import { showToast } from '@/core/notify/toast'
import { isMobileShell, typesOnScreen } from '@/core/platform/detect'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { IconButton } from '@/look/controls/IconButton'
import { filesTo, isCurrentFileOwner, type OutboxFile, sendFiles, useFileOutbox } from '@/media/outbox/fileOutbox'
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

/** Small as they are, stickers and a single voice message leave at once as a rule: the bar alone shows them then. */
const isBrief = ({ spoken, mediaKind, error, held }: OutboxFile, _index: number, { length }: readonly OutboxFile[]) =>
  (mediaKind === 'sticker' || (spoken && length === 1)) && !error && !held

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
  const [hint, nextHint] = useHintProverb()
  const [pickerOpen, setPickerOpen] = useState(false)
  const pickerButton = useRef<HTMLButtonElement>(null)
  const { reply, clearReply } = replyDraftStore()
  const picked = usePendingAttachments(to)
  const sent = useFileOutbox(({ files }) => files)
  const oneToOne = useSession(() => !isRoomJid(to))
  const plain = usePlainMode(place)
  const typing = useTyping(to)

  const recording = useVoice(({ running }) => running !== undefined)
  const handsFree = useVoice(({ running }) => running?.locked === true)
  const files = filesTo(to, sent).filter(({ lent, mediaKind }) => !lent && mediaKind !== 'videonote')
  const offer = files.find(({ offered }) => offered !== undefined)
  const inPack = files.every(isBrief) ? [] : files.filter((file) => file !== offer)
  /** What the server refused goes with the next message here. Half a sentence that a talk broke off has a press of its own. */
  const held = inPack.filter((file) => file.held && !file.spoken)
  const takesFiles = picked.length + held.length > 0
  const sendsPlain = plain.on && !reply && !takesFiles
  const hasContent = filling === 'words' || takesFiles
  const sendMouse = useRestingMouse()
  /** Whoever writes while he records has the button for his words from then on: the sound keeps that of its bar. */
  const [wrote, setWrote] = useState(false)
  const writesBeside = handsFree && !typesOnScreen() && (wrote || hasContent)
  if (writesBeside !== wrote) setWrote(writesBeside)
  const isSaved = sameBareJid(to, place.owner)
  const name = useChatName(to)
  const caller = useCardOverChat()
  const whose = isSaved ? 'Заметка для себя…' : `Для: ${name}`
  const words = placeholder ?? (isSaved || caller ? whose : undefined)

  useEffect(() => replyDraftStore.getState().clearReply(), []) // it belongs to the chat that was open before
  useHeldQuestion(to, onTrustRequired)
  const focusField = useFieldFocus(field, autoFocus, askingPlain || recording)

  function takeFiles(files: readonly File[]): void {
    if (files.length === 0 || !isCurrentFileOwner(place.owner)) return
    addComposerFiles(to, files)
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
      field.current?.value === written && !replyDraftStore.getState().reply && getPendingAttachments(to) === picked
    setAskingPlain(true)
    if ((await sendComposedInClear(place, written, unchanged)) && field.current?.value === written) {
      write('')
      typing.onSend()
      requestScrollToBottom()
    }
    setAskingPlain(false)
  }

  async function sendComposed(): Promise<void> {
    if (!hasContent || askingPlain || !isCurrentFileOwner(place.owner)) return
    if (sendsPlain) return sendPlain()
    const tooLarge = picked.find(({ size }) => size > maxAttachmentBytes)
    if (tooLarge) return showToast(tooLargeText(tooLarge))

    const written = read().trim()
    const files = [...held, ...takePendingAttachments(to).map((attachment) => addressed(place, attachment))]
    const answered = takeReply(to)
    write('')
    setPickerOpen(false)
    nextHint()
    requestScrollToBottom()
    focusField()
    hapticMedium()
    if (written)
      void sendOrReturn(place, written, answered, (message) => {
        if (isCurrentFileOwner(place.owner)) noteHeldText(message)
      })
    typing.onSend()
    void sendTogether(files, written ? undefined : answered)
  }

  async function sendSticker({ name, mime }: StickerEntry, image: Blob): Promise<void> {
    const replyTo = takeReply(to)
    try {
      const file = await stickerToSend(image, name, mime)
      const sticker = { owner: place.owner, to, file, name: file.name, mime: file.type, messageId: makeId('m') }
      await sendFiles([{ ...sticker, mediaKind: 'sticker', replyTo }])
    } catch (error) {
      if (isCurrentFileOwner(place.owner)) showToast(userErrorText(error))
    }
  }

  return (
    <div className="composer" {...drop.handlers}>
      {drop.over && <p className="composer-drop">Отпустите файлы для отправки</p>}
      <UploadBar chat={to} sending={files.some(({ held: stays, error }) => !stays && !error)} />
      <RecordingBar drift={press.drift} openChat={to} />
      {reply && <ReplyPreview to={to} reply={reply} onCancel={clearReply} />}
      <AnswerToAll to={to} reply={reply} />
      {inPack.length + picked.length > 0 && (
        <AttachmentPack place={place} sent={inPack} picked={picked} disabled={askingPlain} canGoDirectly={oneToOne} />
      )}
      {offer && <DirectOfferPanel key={offer.messageId} place={place} offer={offer} />}
      {pickerOpen && (
        <StickerPicker
          anchor={pickerButton}
          onClose={() => setPickerOpen(false)}
          onEmoji={(emoji) => {
            const text = field.current!
            text.setRangeText(emoji, text.selectionStart, text.selectionEnd, 'end')
            edit(text.value)
            typing.onEmoji()
          }}
          onSticker={(sticker, image) => void sendSticker(sticker, image)}
        />
      )}
      {caller && !sameBareJid(caller, to) && filling === 'words' && <p className="composer-whose ui-cut">{whose}</p>}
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
          hint={words === undefined && !recording ? hint : undefined}
          placeholder={words}
          disabled={recording && typesOnScreen()} // its keyboard would cover the chat; letters of another one go on
          onText={(next) => {
            edit(next)
            setPickerOpen(false)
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
          disabled={askingPlain || recording}
          onClick={() => chooser.current?.click()}
        />
        <IconButton
          icon="poop"
          label="Кака: записать видео-ноту"
          className="only-wide"
          disabled={askingPlain || recording}
          onClick={() => videoNote.record(to)}
        />
        {writesBeside || (!recording && (hasContent || sendMouse.rests)) ? (
          <IconButton
            type="submit"
            icon="send"
            label={sendsPlain ? 'Отправить без шифрования' : 'Отправить'}
            className="composer-send"
            data-farewell // the microphone comes there
            aria-disabled={!hasContent}
            tabIndex={caller ? -1 : undefined} // from the text, Tab leads to the call
            disabled={askingPlain}
            {...sendMouse.handlers}
            onPointerDown={(event) => event.preventDefault()} // leaves the focus, and a phone's keyboard, where it is
          />
        ) : (
          <RecordButton place={place} press={press} disabled={askingPlain} mode={recordMode} onMode={onRecordMode} />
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
