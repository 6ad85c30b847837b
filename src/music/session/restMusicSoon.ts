import { restMusicContext } from '@/music/player/musicContext'
import { cabinStay } from '@/music/session/cabinSession'

/** The last song fades out, or the way into a cabin takes a moment. */
const IN_A_MOMENT_MS = 10_000

let timer: ReturnType<typeof setTimeout> | undefined

/** A sound engine that runs wakes the processor a hundred times a second, silent or not. Outside a cabin nobody needs it. */
export function restMusicSoon(): void {
  clearTimeout(timer)
  timer = setTimeout(() => {
    if (!cabinStay()) restMusicContext()
  }, IN_A_MOMENT_MS)
}
