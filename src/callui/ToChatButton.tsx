import { useCallPipDock } from '@/callui/bar/callPipDocks'
import { CallButton } from '@/callui/CallButton'

interface ToChatButtonProps {
  label: string
  toChat: () => void
  minimize: () => void
}

/**
 * From a call's card into the chat. Over a window that covers the chats, as that of a computer which one helps with, it
 * promises none: what one then wrote would be typed there.
 */
export function ToChatButton({ label, toChat, minimize }: ToChatButtonProps) {
  const isChatCovered = Boolean(useCallPipDock()?.closest('[aria-modal]'))
  return isChatCovered ? (
    <CallButton small icon="window" label="Свернуть – звонок продолжается" onClick={minimize} />
  ) : (
    <CallButton small icon="chat" label={label} onClick={toChat} />
  )
}
