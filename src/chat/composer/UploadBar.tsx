import { useSession } from '@/core/session/sessionStore'
import { Progress } from '@/look/controls/Progress'

/** How much of a file has left. While one is only being encrypted or waits for the server, that isn't known. */
export function UploadBar({ sending }: { sending: boolean }) {
  const percent = useSession((session) => session.uploadProgress)
  if (percent === null && !sending) return null
  return <Progress label="Отправка файла" hideLabel value={percent === null ? undefined : percent / 100} />
}
