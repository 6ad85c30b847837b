import { toBase64 } from '@/core/bytes'
import { taskQueue } from '@/core/taskQueue'
import { wait } from '@/core/wait'
import { currentDeskLink, type DeskLink, isChannelOpen, sendDeskMessage } from '@/link/desk/deskLink'
import { LARGEST_FILE } from '@/link/desk/deskMessage'
import { getDeskState, patchDeskState } from '@/link/desk/deskState'

export const PIECE_BYTES = 9000
/** So much of the file is read at once: whole pieces, about a megabyte. */
const SLICE_BYTES = PIECE_BYTES * 116
/** How much may wait in the channel. Clicks wait behind it, so that it is less while the user has control. */
const MOST_WAITING = 512_000
const MOST_BESIDE_CONTROL = 16 * 1024
/** An empty buffer is still on its way to the other side. */
const LAST_WAY_MS = 1000

/** Pieces of one file at a time; the next ones wait unread. */
const oneByOne = taskQueue()

const newFileId = () => Math.random().toString(36).slice(2, 10).padEnd(6, '0')

/** Answers what went wrong, for the user, once the whole file has left. */
export async function sendLinkFile(file: File): Promise<string | null> {
  const link = currentDeskLink()
  if (link?.trusted) return 'Файлы недоступны в доверенном сеансе'
  if (!link || !isChannelOpen(link)) return 'Канал ещё не открыт'
  if (file.size < 1 || file.size > LARGEST_FILE) return 'Файл пустой или больше 100 МБ'
  const channel = link.channel!
  const isOpen = () => isChannelOpen(link, channel)
  const ended = `Сеанс завершён, «${file.name}» не отправлен`
  try {
    if (!(await oneByOne(() => sendPieces(file, link, channel, isOpen)))) return ended
  } catch {
    if (!isOpen()) return ended
    patchDeskState({ fileNote: 'Файл не прочитался' })
    return 'Файл не прочитался'
  }
  await wait(LAST_WAY_MS)
  if (!isOpen()) return ended
  patchDeskState({ fileNote: 'Файл отправлен.' })
  return null
}

/** False once the session has ended. */
async function sendPieces(
  file: File,
  link: DeskLink,
  channel: RTCDataChannel,
  isOpen: () => boolean,
): Promise<boolean> {
  if (!isOpen()) return false
  const id = newFileId()
  sendDeskMessage({ t: 'file', id, name: file.name || 'file', size: file.size }, link)
  let pieces = 0
  for (let from = 0; from < file.size; from += SLICE_BYTES) {
    patchDeskState({ fileNote: `Отправляем «${file.name}» · ${Math.floor((from / file.size) * 100)} %` })
    const slice = new Uint8Array(await file.slice(from, from + SLICE_BYTES).arrayBuffer())
    for (let at = 0; at < slice.length; at += PIECE_BYTES) {
      if (!isOpen()) return false
      const b64 = toBase64(slice.subarray(at, at + PIECE_BYTES))
      sendDeskMessage({ t: 'chunk', id, i: pieces++, b64 }, link)
      const { armed, peerArmed } = getDeskState()
      const most = armed || peerArmed ? MOST_BESIDE_CONTROL : MOST_WAITING
      if (channel.bufferedAmount > most) await drained(channel, Math.min(most, MOST_WAITING / 2))
    }
  }
  if (!isOpen()) return false
  sendDeskMessage({ t: 'file-end', id, n: pieces }, link)
  await drained(channel, 0)
  return isOpen()
}

/** Waits by event, since the timers of a window in the background run once a second. */
function drained(channel: RTCDataChannel, bytes: number): Promise<void> {
  channel.bufferedAmountLowThreshold = bytes
  if (channel.bufferedAmount <= bytes || channel.readyState !== 'open') return Promise.resolve()
  return new Promise((resolve) => {
    const done = () => {
      channel.removeEventListener('bufferedamountlow', done)
      channel.removeEventListener('close', done)
      resolve()
    }
    channel.addEventListener('bufferedamountlow', done)
    channel.addEventListener('close', done)
  })
}
