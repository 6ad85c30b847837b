import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { Progress } from '@/look/controls/Progress'

/** How much of a file for the chat has left. While one is only being encrypted or waits for the server, that isn't known. */
export function UploadBar({ chat, sending }: { chat: string; sending: boolean }) {
  const percent = useSession((session) => session.uploadProgress[bareJid(chat)])
  if (percent === undefined && !sending) return null
  return <Progress label="Отправка файла" hideLabel value={percent === undefined ? undefined : percent / 100} />
}
