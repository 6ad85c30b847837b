import { holdDesktopCapture } from '@/calls/capture/captureHold'
import { hasDisplayMediaApi } from '@/calls/capture/captureSupport'
import { serializeDisplayCapture } from '@/calls/capture/displayCapture'
import { answerWithin } from '@/core/answerWithin'
import { showToast } from '@/core/notify/toast'
import { platformBridge, shellHas } from '@/core/platform/bridgeTypes'
import { requestGeneration } from '@/core/requestGeneration'
import { wait } from '@/core/wait'
import { CONTROL_ON, setLinkControl } from '@/link/desk/control'
import { currentDeskLink, type DeskLink, isDeskCurrent, sendDeskMessage, usableDesk } from '@/link/desk/deskLink'
import { isScreenSourceId } from '@/link/desk/deskMessage'
import { getDeskState, patchDeskState } from '@/link/desk/deskState'
import { showDeskPicture } from '@/link/desk/deskVideo'
import { releaseHeldInput } from '@/link/desk/heldInput'
import { followPlace } from '@/link/desk/monitorPlace'
import { publishMonitors, tellMonitors } from '@/link/desk/monitors'
import { applyDeskQuality } from '@/link/desk/quality'
import { noticeVisit } from '@/link/session/noticeVisit'

const NOT_OPENED = 'Монитор не открылся'
const PATIENCE_MS = 5000
/** Later the owner has read that nobody controls his computer, and counts on it. */
const REGAIN_MS = 60_000

const requests = requestGeneration()

const stop = (stream: MediaStream | null | undefined) => stream?.getTracks().forEach((track) => track.stop())

/** Host: the owner shows a monitor to the other side. Answers what went wrong, for him. */
export function shareLinkMonitor(id: string): Promise<string | null> {
  const link = currentDeskLink()
  if (link) link.lostControl = undefined // he decides anew
  return share(id)
}

/**
 * Host: the viewer wants another monitor. Whoever has the mouse gets everywhere; whoever only looks sees what was chosen
 * for him.
 */
export async function takeMonitorWish(id: string, link: DeskLink): Promise<void> {
  if (!getDeskState().hasShown) return
  const mayRegain = () => Date.now() - (link.lostControl ?? -Infinity) < REGAIN_MS
  const mayChoose = () => getDeskState().armed || mayRegain()
  if (!mayChoose()) return askOwner(id, link)
  await share(id, mayChoose)
  if (!mayRegain() || !link.shown) return
  link.lostControl = undefined
  await setLinkControl(true, link)
}

function askOwner(id: string, link: DeskLink): void {
  const { monitors, wanted, watching } = getDeskState()
  const monitor = monitors.find((other) => other.id === id)
  if (!monitor || id === watching) return
  const text = `Собеседник просит показать «${monitor.name}».`
  const show = async () => {
    const problem = isDeskCurrent(link) && (await shareLinkMonitor(id))
    if (problem) showToast(problem)
  }
  const wishes = (link.wishes ??= new Map())
  if (!wishes.has(id)) wishes.set(id, () => void show())
  showToast(text, { action: { label: 'Показать', onClick: wishes.get(id)! } })
  if (!wanted) noticeVisit('Линк', text) // once, however often he asks
  patchDeskState({ wanted: id })
}

/** `isAllowed`: asked again until the picture leaves. */
async function share(id: string, isAllowed = () => true): Promise<string | null> {
  const link = usableDesk()
  if (!link) return 'Канал ещё не открыт'
  if (link.role !== 'host') return 'Экран показывает компьютер, не этот экран'
  if (!isScreenSourceId(id)) return 'Это не монитор'
  if (link.trusted && id !== link.trusted.sourceId) return 'Этот монитор не разрешён для доверенного доступа'
  const isWanted = requests.begin()
  if (!shellHas('prepareDisplayCapture') || !hasDisplayMediaApi()) return 'Отсюда монитор не открыть'
  const isCurrent = () => isWanted() && isDeskCurrent(link) && isAllowed()
  let stream: MediaStream | null = null
  try {
    stream = await serializeDisplayCapture(() => capture(link, id, isCurrent))
    if (!isCurrent()) return null
    if (!stream) return 'Монитор не выбран'
    const [track] = stream.getVideoTracks()
    if (!track) return NOT_OPENED
    const captured = stream
    link.undo.push(() => stop(captured))
    const refusal = await send(link, id, captured, track, isCurrent)
    if (refusal === undefined) stream = null // it is shown now, and lives as long as the session
    return refusal ?? null
  } catch {
    return isCurrent() ? NOT_OPENED : null
  } finally {
    stop(stream)
  }
}

/** The shell sets the monitor aside, and the browser then gives it without a question. */
async function capture({ trusted }: DeskLink, sourceId: string, isCurrent: () => boolean): Promise<MediaStream | null> {
  if (!isCurrent()) return null
  const source = { sourceId, audio: false, ...(trusted && { trustedDisplayId: trusted.displayId }) }
  // Other captures wait behind this one, those of calls too.
  const prepared = await Promise.race([platformBridge()!.prepareDisplayCapture!(source), wait(PATIENCE_MS)])
  if (!prepared || !isCurrent()) return null
  const hold = holdDesktopCapture()
  let stream: MediaStream | null = null
  try {
    await hold.ready
    if (isCurrent()) stream = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: false })
    return stream
  } finally {
    hold.finish(stream)
  }
}

/** Answers undefined once the picture is on its way, null when nobody waits for it any more. */
async function send(
  link: DeskLink,
  id: string,
  stream: MediaStream,
  track: MediaStreamTrack,
  isCurrent: () => boolean,
): Promise<string | null | undefined> {
  const monitors = await publishMonitors(link)
  if (!isCurrent()) return null
  const monitor = monitors.find((other) => other.id === id)
  if (link.trusted && !monitor) return 'Разрешённый монитор больше недоступен'

  const sender = link.screen!
  const isFirst = !sender.track
  await sender.replaceTrack(track)
  // It is seen over there now. A newer choice takes its place once that has a picture, and not if it fails.
  const isSeen = () => isDeskCurrent(link) && sender.track === track
  if (!isSeen()) return null
  releaseHeldInput() // a button can't be let go on a screen that is no longer in use
  if (!link.trusted) await answerWithin(PATIENCE_MS, () => platformBridge()!.linkUseScreen?.(id), undefined)
  if (!isSeen()) return null

  const before = link.shown?.stream
  link.shown = { id, bounds: monitor?.bounds ?? null, stream, track }
  followPlace(link, link.shown)
  showDeskPicture(stream)
  stop(before)
  const { armed, quality } = getDeskState()
  if (isFirst && quality !== 'auto') void applyDeskQuality(quality, link)
  const note = armed ? CONTROL_ON : 'Показываем монитор. Управление выключено, пока не нажмёте кнопку.'
  patchDeskState({ sharing: true, hasShown: true, watching: id, wanted: '', note })
  sendDeskMessage({ t: 'watching', id }, link)
  tellMonitors(link)
  track.addEventListener('ended', () => void loseMonitor(link, stream))
  if (track.readyState === 'ended') void loseMonitor(link, stream)
  return undefined
}

/** The monitor was unplugged: nobody may go on clicking into a picture that stands still. */
async function loseMonitor(link: DeskLink, stream: MediaStream): Promise<void> {
  if (link.shown?.stream !== stream || !isDeskCurrent(link)) return
  const { armed } = getDeskState()
  link.lostControl = armed ? Date.now() : undefined
  if (armed) void setLinkControl(false, link)
  link.shown = undefined
  showDeskPicture(null)
  patchDeskState({ sharing: false, watching: '' })
  sendDeskMessage({ t: 'watching', id: '' }, link)
  await publishMonitors(link)
  if (isDeskCurrent(link) && !link.shown) patchDeskState({ note: NOT_OPENED })
}

/** Viewer: chooses another monitor, or asks for it while he only looks. */
export function requestDeskMonitor(id: string): void {
  const link = usableDesk()
  const { hasShown } = getDeskState()
  if (link && !link.trusted && isScreenSourceId(id) && hasShown) sendDeskMessage({ t: 'watch', id }, link)
}
