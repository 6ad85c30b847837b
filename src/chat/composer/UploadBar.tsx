import { useEffect, useState } from 'react'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { Progress } from '@/look/controls/Progress'

/** A good line has taken it by then. Whoever sees nothing leave says it all again. */
const SLOW_MS = 2500

/** How much of a file for the chat has left. While one is only being encrypted or waits for the server, that isn't known. */
export function UploadBar({ chat, sending }: { chat: string; sending: boolean }) {
  const percent = useSession((session) => session.uploadProgress[bareJid(chat)])
  const isWaiting = percent === undefined && sending
  const [isSlow, setIsSlow] = useState(false)
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => setIsSlow(true), SLOW_MS)
    return () => {
      clearTimeout(timer)
      setIsSlow(false)
    }
  }, [isWaiting])
  if (percent !== undefined) return <Progress label="Отправка файла" hideLabel value={percent / 100} />
  return sending && <Progress label={isSlow ? 'Ещё не ушло – ждёт связи' : 'Отправка файла'} hideLabel={!isSlow} />
}
