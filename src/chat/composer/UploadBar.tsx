import { useSession } from '@/core/session/sessionStore'
import { Progress } from '@/look/controls/Progress'

/** How much of a file has left. */
export function UploadBar() {
  const percent = useSession((session) => session.uploadProgress)
  return percent === null ? null : <Progress label="Отправка файла" hideLabel value={percent / 100} />
}
