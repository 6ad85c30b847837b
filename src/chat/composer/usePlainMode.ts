import { useEffect, useRef, useSyncExternalStore } from 'react'
import { cryptoModeOf } from '@/chat/composer/cryptoMode'
import { isPlainChatMode, setPlainChatMode, subscribePlainChatMode } from '@/chat/composer/plainChatMode'
import type { WritingPlace } from '@/chat/drafts/composerDraft'
import { confirmAction } from '@/core/ask/confirm'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { isCurrentFileOwner } from '@/media/outbox/fileOutbox'
import { canUsePlainChatMode } from '@/xmpp/sending/plainText'

const QUESTION =
  'Сервер сможет читать будущие текстовые сообщения в этом диалоге. Включить отправку без сквозного шифрования?'

/** Whether the chat could take messages without encryption, whether the user wants it, and the switch. */
export function usePlainMode({ owner, chat, mode }: WritingPlace) {
  const allowed = useSession(() => canUsePlainChatMode(chat)) && mode === null
  const on = useSyncExternalStore(subscribePlainChatMode, () => isPlainChatMode(owner, chat))

  useEffect(() => {
    if (mode && on) setPlainChatMode(owner, chat, false)
  }, [owner, chat, mode, on])

  const shown = useRef(true)
  useEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
    }
  }, [])

  async function togglePlainMode(): Promise<void> {
    if (!on && !(await confirmAction(QUESTION, 'Включить без шифрования', { danger: true }))) return
    const unchanged = shown.current && isCurrentFileOwner(owner)
    if (!unchanged || cryptoModeOf(owner, chat) || !canUsePlainChatMode(chat)) return
    if (!setPlainChatMode(owner, chat, !on)) showToast('Не удалось изменить режим шифрования')
  }

  return { allowed, on: allowed && on, toggle: togglePlainMode }
}
