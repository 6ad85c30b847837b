import { patchChatScreen, showsAllChats, useChatScreen } from '@/chat/chatScreenStore'
import {
  canResizeChatList,
  CHAT_LIST_MIN_WIDTH,
  CHAT_PANE_MIN_WIDTH,
  chatListWidthKey,
  clampWidth,
  loadChatListWidth,
  saveChatListWidth,
  type WidthBounds,
} from '@/chat/list/listWidth'
import { type LineWidths, minimalChatListWidth } from '@/chat/list/measureRows'
import { countOf } from '@/core/countOf'
import { useSettings } from '@/core/settings/settingsStore'
import type { Look } from '@/core/theme/palettes'

const WIDTH = '--chat-list-w'
const STEP = 8
const LARGE_STEP = 24

interface ResizableList {
  /** Whose width it is. */
  account: string
  list: HTMLElement
  separator: HTMLElement
  /** The element that gives the list its column. */
  shell: HTMLElement
}

/** Runs the task once in the next frame, however often it is asked for. */
function oncePerFrame(task: () => void) {
  let frame = 0
  return {
    ask() {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        task()
      })
    },
    cancel() {
      cancelAnimationFrame(frame)
      frame = 0
    },
  }
}

/** The list's share of the shell when the open chat has what it needs. */
function roomForList(list: HTMLElement, shell: HTMLElement): number {
  const style = getComputedStyle(shell)
  const before = list.getBoundingClientRect().left - shell.getBoundingClientRect().left - shell.clientLeft
  const after = (parseFloat(style.paddingRight) || 0) + (parseFloat(style.columnGap) || 0)
  return Math.floor(shell.clientWidth - Math.max(0, before) - after - CHAT_PANE_MIN_WIDTH)
}

const fontOf = ({ selected, palettes }: Look) => palettes[selected].font

/** Previews change with every message, and need no room. */
const touchesWidths = ({ target }: MutationRecord): boolean =>
  !(target instanceof Element ? target : target.parentElement)?.closest('.chat-row-preview')

/** Lets the user drag or key the list wider and narrower, but never so narrow that it cuts a title. */
export function resizeChatList({ account, list, separator, shell }: ResizableList): () => void {
  const root = document.documentElement
  const key = chatListWidthKey(account)
  const former = [root.style.getPropertyValue(WIDTH), root.style.getPropertyPriority(WIDTH)] as const
  /** What the user chose; the list may need more now, or have less room. */
  let preferred = loadChatListWidth(key)
  let width = preferred
  let bounds: WidthBounds = { min: CHAT_LIST_MIN_WIDTH, max: CHAT_LIST_MIN_WIDTH }
  const known: LineWidths = new Map()
  /** The narrowest list that cuts no title. */
  let needed = CHAT_LIST_MIN_WIDTH
  let usable = false
  let drag: { pointerId: number; startX: number; startWidth: number } | undefined
  let dragged = width

  const apply = (next: number) => {
    width = next
    root.style.setProperty(WIDTH, `${width}px`)
    separator.ariaValueMin = String(bounds.min)
    separator.ariaValueMax = String(bounds.max)
    separator.ariaValueNow = String(width)
    separator.ariaValueText = countOf(width, 'пиксель', 'пикселя', 'пикселей')
  }
  const choose = (next: number) => {
    preferred = clampWidth(next, bounds)
    apply(preferred)
    saveChatListWidth(key, preferred)
  }

  const measure = () => {
    if (drag) return
    const resizable = canResizeChatList()
    const room = roomForList(list, shell)
    const listAuto = resizable && room < CHAT_LIST_MIN_WIDTH
    if (useChatScreen.getState().listAuto !== listAuto) patchChatScreen({ listAuto })
    usable = resizable && !listAuto
    separator.tabIndex = usable ? 0 : -1
    separator.ariaDisabled = String(!usable)
    if (!resizable) return
    const max = Math.max(CHAT_LIST_MIN_WIDTH, room)
    if (list.offsetWidth > 0) {
      const shown = minimalChatListWidth(list, known)
      // While only some chats are shown, the others still count: the open chat would jump sideways.
      needed = showsAllChats(useChatScreen.getState()) ? shown : Math.max(needed, shown)
    }
    bounds = { min: Math.min(needed, max), max }
    apply(clampWidth(preferred, bounds))
  }
  const measuring = oncePerFrame(measure)
  const dragging = oncePerFrame(() => apply(dragged))
  const measureAnew = () => {
    known.clear()
    measuring.ask()
  }

  const endDrag = (event: 'keep' | 'revert') => {
    if (!drag) return
    const { pointerId, startWidth } = drag
    drag = undefined
    dragging.cancel()
    delete root.dataset.chatListResizing
    if (separator.hasPointerCapture(pointerId)) separator.releasePointerCapture(pointerId)
    if (event === 'keep') choose(dragged)
    else apply(startWidth)
    measuring.ask()
  }
  const revert = () => endDrag('revert')

  const moveTo = (event: PointerEvent) => {
    if (event.pointerId !== drag?.pointerId) return false
    dragged = clampWidth(drag.startWidth + event.clientX - drag.startX, bounds)
    return true
  }
  const onPointerDown = (event: PointerEvent) => {
    if (event.button !== 0 || !event.isPrimary || drag) return
    measure()
    if (!usable) return
    event.preventDefault()
    try {
      separator.setPointerCapture(event.pointerId)
    } catch {
      return // the pointer is gone already
    }
    separator.focus({ preventScroll: true })
    drag = { pointerId: event.pointerId, startX: event.clientX, startWidth: width }
    dragged = width
    root.dataset.chatListResizing = '1'
  }
  const onPointerMove = (event: PointerEvent) => {
    if (moveTo(event)) dragging.ask()
  }
  const onPointerUp = (event: PointerEvent) => {
    if (moveTo(event)) endDrag('keep')
  }
  const onPointerLost = (event: PointerEvent) => {
    if (event.pointerId === drag?.pointerId) revert()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (drag) {
      if (event.key === 'Escape') revert()
      return
    }
    const step = event.shiftKey ? LARGE_STEP : STEP
    const target = {
      ArrowLeft: () => width - step,
      ArrowRight: () => width + step,
      Home: () => bounds.min,
      End: () => bounds.max,
    }[event.key]
    if (!target || !canResizeChatList()) return
    event.preventDefault()
    measure()
    if (usable) choose(target())
  }

  const stopping = new AbortController()
  const { signal } = stopping
  separator.addEventListener('pointerdown', onPointerDown, { signal })
  separator.addEventListener('pointermove', onPointerMove, { signal })
  separator.addEventListener('pointerup', onPointerUp, { signal })
  separator.addEventListener('pointercancel', onPointerLost, { signal })
  separator.addEventListener('lostpointercapture', onPointerLost, { signal })
  separator.addEventListener('keydown', onKeyDown, { signal })
  window.addEventListener('blur', revert, { signal })
  document.addEventListener('visibilitychange', revert, { signal })
  document.fonts.addEventListener('loadingdone', measureAnew, { signal })

  const sizes = new ResizeObserver(() => measuring.ask())
  sizes.observe(shell)
  const content = new MutationObserver((changes) => {
    if (changes.some(touchesWidths)) measuring.ask()
  })
  content.observe(list, { childList: true, characterData: true, subtree: true })
  const styles = new MutationObserver(measureAnew)
  styles.observe(shell, { attributeFilter: ['class'] })
  styles.observe(root, { attributeFilter: ['class', 'data-mobile', 'data-platform'] })
  const stopFonts = useSettings.subscribe(({ look }, before) => {
    if (look !== before.look && fontOf(look) !== fontOf(before.look)) measureAnew()
  })
  measure()

  return () => {
    revert()
    stopFonts()
    stopping.abort()
    for (const observer of [sizes, content, styles]) observer.disconnect()
    measuring.cancel()
    root.style.setProperty(WIDTH, ...former) // an empty value removes it
  }
}
