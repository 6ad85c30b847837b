import { useEffect, useRef } from 'react'
import { setSelfTyping } from '@/chat/composer/selfTyping'
import { prepareToSend } from '@/xmpp/sending/transmitText'
import { createTypingController, type TypingController } from '@/xmpp/sending/chatState'

/** An answer that comes meanwhile takes new keys. */
const PREPARE_AGAIN_MS = 3000

/** Tells the other side and the title bar that the user types in the chat. */
export function useTyping(chat: string) {
  const controller = useRef<TypingController>(undefined)
  const preparedAt = useRef(-Infinity)
  useEffect(() => {
    const typing = createTypingController(chat)
    controller.current = typing
    return () => typing.dispose()
  }, [chat])

  return {
    onText(text: string) {
      const typing = text.trim() !== ''
      if (typing) controller.current?.onInput()
      if (typing && performance.now() - preparedAt.current > PREPARE_AGAIN_MS) {
        preparedAt.current = performance.now()
        prepareToSend(chat)
      }
      setSelfTyping(typing)
    },
    onEmoji: () => controller.current?.onInput(),
    onSend: () => controller.current?.onSend(),
    onBlur() {
      controller.current?.onBlur()
      setSelfTyping(false)
    },
  }
}
