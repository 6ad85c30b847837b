import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { startMusicRecognition } from '@/music/recognition/recognizer'

let account = ''
let stop = () => {}

/** Songs are known for each account apart. */
export function recognizeForAccount(): void {
  const now = bareJid(useSession.getState().jid)
  if (now === account) return
  stop()
  account = now
  stop = account ? startMusicRecognition(account) : () => {}
}
