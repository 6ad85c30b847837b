import { answerWithin } from '@/core/answerWithin'
import { platformBridge, shellHas } from '@/core/platform/bridgeTypes'
import { type DeskLink, isChannelOpen, sendDeskMessage } from '@/link/desk/deskLink'
import { getDeskState, patchDeskState } from '@/link/desk/deskState'

const LOOK_EVERY_MS = 1000
const LONGEST = 16_000
const PATIENCE_MS = 5000
/** An empty clipboard is believed then: it also looks empty while another program holds it. */
const EMPTY_LOOKS = 3

/** The text that both sides know. */
let last = ''
/**
 * What lay there before. None of it is news until something else has taken its place, which a shell may take for done
 * though another program held the clipboard.
 */
const former = new Set<string>()
/** Counts the texts of the other side, and those that aren't in the clipboard yet. */
let arrived = 0
let writing = 0
let stop = () => {}

const canSync = () => shellHas('clipboardReadText') && shellHas('clipboardWriteText')

/** Whether the clipboards belong together right now: only while the viewer controls the computer. */
const isInStep = ({ role, trusted }: DeskLink): boolean => {
  const { armed, peerArmed } = getDeskState()
  return !trusted && (role === 'host' ? armed : peerArmed)
}

/** What is copied from now on goes to the other side; what was copied before stays here. */
export function startClipboardSync(link: DeskLink): void {
  stopClipboardSync()
  last = ''
  former.clear()
  if (link.trusted || !canSync()) return
  let running = true
  let reading = false
  let learnt = false
  let emptyLooks = 0
  const look = async () => {
    if (reading || writing) return
    reading = true
    const before = arrived
    try {
      const text = await platformBridge()!.clipboardReadText!()
      if (!running || before !== arrived || !isChannelOpen(link)) return // it may be older than what came
      if (!learnt) {
        former.add(text)
        learnt = text !== '' || ++emptyLooks === EMPTY_LOOKS
      }
      if (text === '' || former.has(text)) return
      former.clear()
      if (text === last || text.length > LONGEST) return
      last = text
      sendDeskMessage({ t: 'clip', text }, link)
    } catch {
      // Another program holds the clipboard: the next look may succeed.
    } finally {
      reading = false
    }
  }
  const timer = setInterval(() => void look(), LOOK_EVERY_MS)
  stop = () => {
    running = false
    clearInterval(timer)
  }
  void look()
}

export function stopClipboardSync(): void {
  stop()
  stop = () => {}
}

/** Takes over what was copied on the other side. */
export async function applyRemoteClipboard(text: string, link: DeskLink): Promise<void> {
  if (!isInStep(link) || !isChannelOpen(link)) return
  const write = canSync()
    ? async () => platformBridge()!.clipboardWriteText!(text)
    : async () => navigator.clipboard.writeText(text)
  former.add(last)
  last = text // the next look must not send it back
  arrived++
  writing++
  const written = (await answerWithin<unknown>(PATIENCE_MS, write, false)) !== false
  writing--
  if (isChannelOpen(link))
    patchDeskState({
      clipNote: written ? 'Буфер обмена пришёл – можно вставлять' : 'Буфер пришёл, но вставить его сюда не вышло',
    })
}
