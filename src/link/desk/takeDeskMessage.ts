import { applyRemoteClipboard, startClipboardSync, stopClipboardSync } from '@/link/desk/clipboardSync'
import { type DeskLink, isChannelOpen } from '@/link/desk/deskLink'
import { type DeskMessage, isRelease } from '@/link/desk/deskMessage'
import { getDeskState, type LinkMonitor, patchDeskState } from '@/link/desk/deskState'
import { takeDeskChat } from '@/link/desk/deskChat'
import { showDeskPicture } from '@/link/desk/deskVideo'
import { passInput } from '@/link/desk/heldInput'
import { deskKeyCode } from '@/link/desk/keyCodes'
import { placeInQuestion } from '@/link/desk/monitorPlace'
import { applyDeskQuality } from '@/link/desk/quality'
import { takeFileMessage } from '@/link/desk/receiveFile'
import { takeMonitorWish } from '@/link/desk/showMonitor'

type Kind = DeskMessage['t']

/** The channel delivers at once what it kept while the connection was broken. */
const LATE_MS = 500

/** Whoever is trusted gets one screen, and nothing beside it. */
const NOT_IN_TRUSTED: readonly Kind[] = ['clip', 'file', 'chunk', 'file-end', 'chat', 'watch', 'voice']
const ONLY_WITH_CONTROL: readonly Kind[] = ['ptr', 'wheel', 'key', 'text', 'arm']
const TOLD_BY_HOST: readonly Kind[] = ['mons', 'watching', 'arm']

/** A disabled button over there is no check: this side decides by what it knows itself. */
function isAllowed({ t }: DeskMessage, { role, trusted }: DeskLink): boolean {
  if (TOLD_BY_HOST.includes(t) && role !== 'watch') return false
  if (!trusted) return true
  return !NOT_IN_TRUSTED.includes(t) && (trusted.mode === 'control' || !ONLY_WITH_CONTROL.includes(t))
}

export async function handleDeskMessage(message: DeskMessage, link: DeskLink): Promise<void> {
  if (!isChannelOpen(link)) return
  if (link.lateUntil === Infinity) link.lateUntil = performance.now() + LATE_MS
  if (!isAllowed(message, link)) return
  const isHost = link.role === 'host'
  const isLate = performance.now() < (link.lateUntil ?? 0)
  switch (message.t) {
    case 'mons':
      return patchDeskState({ monitors: message.items })
    case 'watching':
      return takeScreen(message.id, link)
    case 'arm':
      return takeControl(message.on, link)
    case 'watch':
      return isHost ? takeMonitorWish(message.id, link) : undefined
    case 'ptr':
    case 'wheel':
    case 'key':
    case 'text':
      if (isHost && (isRelease(message) || !isLate)) return takeInput(message, link)
      return
    case 'voice':
      return patchDeskState({ peerVoice: message.on })
    case 'clip':
      return applyRemoteClipboard(message.text, link)
    case 'chat':
      return takeDeskChat(message.text)
    case 'quality':
      if (!isHost) return
      patchDeskState({ quality: message.q })
      return applyDeskQuality(message.q, link)
    case 'file':
    case 'chunk':
    case 'file-end':
      return takeFileMessage(message, link)
  }
}

/** The host shows another monitor, or none any more. */
function takeScreen(id: string, { picture }: DeskLink): void {
  showDeskPicture((id && picture) || null) // never one that stands still
  const note = id ? 'Экран компьютера открыт.' : 'Канал открыт.'
  patchDeskState({ watching: id, sharing: id !== '', hasShown: true, note })
}

/** The host has switched control on or off for this side. */
function takeControl(on: boolean, link: DeskLink): void {
  const note = on
    ? 'Можно двигать мышь по картинке. Клавиши – когда картинка в фокусе.'
    : 'Управление на компьютере выключено.'
  patchDeskState({ peerArmed: on, note })
  if (on) startClipboardSync(link)
  else stopClipboardSync()
}

type InputMessage = Extract<DeskMessage, { t: 'ptr' | 'wheel' | 'key' | 'text' }>

async function takeInput(message: InputMessage, link: DeskLink): Promise<void> {
  const isArmed = () => getDeskState().armed && isChannelOpen(link)
  const reading = isArmed() && placeInQuestion(link)
  if (reading) await reading // all input does, so it keeps its order
  if (isArmed()) inject(message, link)
}

function inject(message: InputMessage, { shown }: DeskLink): void {
  if (message.t === 'text') return passInput({ op: 'text', text: message.text })
  if (message.t === 'key') {
    const vk = deskKeyCode(message.code)
    return vk === null ? undefined : passInput({ op: 'key', vk, down: message.down })
  }
  const point = shown?.bounds && mapPointerToMonitor(message.x, message.y, shown.bounds)
  if (!point) return
  if (message.t === 'wheel') passInput({ op: 'wheel', ...point, dx: message.dx, dy: message.dy })
  else if (message.b === 0) passInput({ op: 'move', ...point, b: 0 })
  else passInput({ op: 'click', ...point, b: message.b })
}

/** From parts of the picture to pixels of the desktop: 0 is the monitor's first pixel, 1 its last. */
export function mapPointerToMonitor(
  x: number,
  y: number,
  bounds: NonNullable<LinkMonitor['bounds']>,
): { x: number; y: number } | null {
  const all = [x, y, bounds.x, bounds.y, bounds.width, bounds.height]
  if (!all.every(Number.isFinite) || bounds.width < 2 || bounds.height < 2) return null
  if (Math.min(x, y) < 0 || Math.max(x, y) > 1) return null
  const right = Math.round(bounds.x + x * (bounds.width - 1))
  const down = Math.round(bounds.y + y * (bounds.height - 1))
  const isInside =
    right >= bounds.x && right < bounds.x + bounds.width && down >= bounds.y && down < bounds.y + bounds.height
  return isInside ? { x: right, y: down } : null
}
