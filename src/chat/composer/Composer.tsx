import { type ComponentProps, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { useCryptoMode } from '@/chat/composer/cryptoMode'
import { HintMarquee } from '@/chat/composer/HintMarquee'
import { pickHintProverb } from '@/chat/composer/pickHintProverb'
import { ReplyPreview } from '@/chat/composer/ReplyPreview'
import { isSignedIn, sendText, sendWithoutEncryption } from '@/chat/composer/sendComposed'
import { useAutoGrow } from '@/chat/composer/useAutoGrow'
import { useDraftText } from '@/chat/composer/useDraftText'
import { usePlainMode } from '@/chat/composer/usePlainMode'
import { useTyping } from '@/chat/composer/useTyping'
import { placeKey, type WritingPlace } from '@/chat/drafts/composerDraft'
import { replyDraftStore } from '@/chat/drafts/replyDraft'
import { COMPOSER_FOCUS, requestScrollToBottom } from '@/chat/text/chatEvents'
import { bareJid, sameBareJid } from '@/core/jid'
import { hapticMedium } from '@/core/mobile/haptics'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'
import './composer.css'

interface ComposerProps {
  /** JID of the chat: a person, a room, or the own account for notes. */
  to: string
  /** Whether the field takes the focus when the chat opens. */
  autoFocus?: boolean
  /** Stands in the empty field in place of a saying. */
  placeholder?: string
  /** Offers the ways to send a text that encryption holds back. */
  onTrustRequired?: (peer: string, message: ChatMessage) => void
}

/** Where messages of a chat are written. */
export function Composer(props: ComposerProps) {
  const owner = useSession((session) => bareJid(session.jid))
  const mode = useCryptoMode(owner, props.to)
  const place = useMemo<WritingPlace>(() => ({ owner, chat: props.to, mode }), [owner, props.to, mode])
  return <PlaceComposer key={placeKey(place)} {...props} place={place} />
}

function PlaceComposer({
  place,
  to,
  autoFocus = true,
  placeholder,
  onTrustRequired,
}: ComposerProps & { place: WritingPlace }) {
  const { text, write } = useDraftText(place)
  const field = useAutoGrow(text)
  const [sending, setSending] = useState(false)
  const [hint, setHint] = useState(() => pickHintProverb())
  const { reply, clearReply } = replyDraftStore()
  const typing = useTyping(to)
  const plain = usePlainMode(place)
  const sendsPlain = plain.on && !reply
  const isSaved = sameBareJid(to, place.owner)

  const focusField = () => requestAnimationFrame(() => field.current?.focus())

  const opened = useEffectEvent(() => {
    clearReply()
    return autoFocus ? focusField() : 0
  })
  useEffect(() => {
    const frame = opened()
    return () => cancelAnimationFrame(frame)
  }, [])

  useEffect(() => {
    if (!reply) return
    const frame = requestAnimationFrame(() => field.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [field, reply])

  useEffect(() => {
    const focus = () => requestAnimationFrame(() => field.current?.focus())
    window.addEventListener(COMPOSER_FOCUS, focus)
    return () => window.removeEventListener(COMPOSER_FOCUS, focus)
  }, [field])

  async function sendPlain(): Promise<void> {
    setSending(true)
    const unchanged = () => field.current?.value === text && !replyDraftStore.getState().reply
    if ((await sendWithoutEncryption(place, text, unchanged)) && field.current?.value === text) {
      write('')
      typing.onSend()
      requestScrollToBottom()
    }
    setSending(false)
  }

  function send(): void {
    const written = text.trim()
    if (sending || !written || !isSignedIn(place.owner)) return
    if (sendsPlain) return void sendPlain()
    write('')
    clearReply()
    setHint(pickHintProverb(hint))
    requestScrollToBottom()
    hapticMedium()
    void sendText(place, written, reply, (message) => {
      if (field.current && isSignedIn(place.owner)) onTrustRequired?.(to, message)
    })
    typing.onSend()
    focusField()
  }

  const sendLabel = sendsPlain ? 'Отправить без шифрования' : 'Отправить'
  return (
    <div className="composer">
      {reply && <ReplyPreview reply={reply} onCancel={clearReply} />}
      {plain.on && (
        <p className="composer-plain">
          <Icon name={sendsPlain ? 'unlock' : 'lock'} size={16} />
          {sendsPlain ? 'Текст без сквозного шифрования' : 'Этот черновик отправится с шифрованием'}
        </p>
      )}
      <form
        className="composer-box"
        onSubmit={(event) => {
          event.preventDefault()
          send()
        }}
      >
        {plain.allowed && (
          <IconButton
            icon={plain.on ? 'unlock' : 'lock'}
            label="Режим без сквозного шифрования"
            title={plain.on ? 'Вернуть сквозное шифрование' : 'Отправлять текст без шифрования'}
            aria-pressed={plain.on}
            disabled={sending}
            onClick={() => void plain.toggle()}
          />
        )}
        <div className="composer-field">
          {placeholder === undefined && !text && !isSaved && <HintMarquee text={hint} />}
          <textarea
            ref={field}
            rows={1}
            aria-label="Сообщение"
            placeholder={placeholder ?? (isSaved ? 'Заметка для себя…' : undefined)}
            value={text}
            spellCheck
            lang="ru"
            autoCapitalize="sentences"
            autoCorrect="on"
            autoComplete="off"
            inputMode="text"
            onChange={({ target }) => {
              write(target.value, { deferred: true })
              typing.onText(target.value)
            }}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
              event.preventDefault()
              send()
            }}
            onBlur={() => typing.onBlur()}
          />
        </div>
        {text.trim() && <SendButton label={sendLabel} disabled={sending} />}
      </form>
    </div>
  )
}

/** Pressing it leaves the focus, and on a phone the keyboard, where it is. */
function SendButton({ label, disabled }: { label: string } & Pick<ComponentProps<'button'>, 'disabled'>) {
  return (
    <IconButton
      type="submit"
      icon="send"
      label={label}
      className="composer-send"
      disabled={disabled}
      onPointerDown={(event) => event.preventDefault()}
    />
  )
}
