import { useEffect, useRef } from 'react'
import { setSelfTyping } from '@/chat/composer/selfTyping'
import { createTypingController, type TypingController } from '@/xmpp/sending/chatState'

/** Tells the other side and the title bar that the user types in the chat. */
export function useTyping(chat: string) {
  const controller = useRef<TypingController>(undefined)
  useEffect(() => {
    const typing = createTypingController(chat)
    controller.current = typing
    return () => typing.dispose()
  }, [chat])

  return {
    onText(text: string) {
      const typing = text.trim() !== ''
      if (typing) controller.current?.onInput()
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
