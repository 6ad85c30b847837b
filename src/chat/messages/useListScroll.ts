import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useReducer, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { jumpToMessage } from '@/chat/messages/messageElements'
import { useDrawnRows } from '@/chat/messages/useDrawnRows'
import { SCROLL_TO_BOTTOM } from '@/chat/text/chatEvents'
import { useQuoted } from '@/chat/messages/useQuoted'
import { createViewAnchor, type ViewAnchor } from '@/chat/messages/viewAnchor'
import { noteShown, takeUnreadAnchor } from '@/chat/text/unreadAnchors'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import type { ChatMessage, MediaKind } from '@/core/session/chatMessage'
import { findContact } from '@/core/session/contactList'
import { messageIdentity, senderOf } from '@/core/session/messageOrder'
import { findQuoted } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { forgetStanding, noteStanding, onCaughtUp } from '@/core/session/standing'
import { firstLeft, forgetLeftOff, missedTexts, noteVisit, readOn, seenTexts } from '@/core/session/unread'
import { onUserBack } from '@/core/window/userAway'
import { loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'
import { readSoFar } from '@/xmpp/sending/ownMessages'

/** A message to go to. The request's number changes each time the user asks for it. */
export interface SearchTarget {
  messageKey: string
  requestId: number
}

interface ScrollOptions {
  peer: string
  messages: readonly ChatMessage[]
  /** While something is searched for, new messages leave the view alone, until the user writes or goes to the end. */
  searching: boolean
  target: SearchTarget | null
  /** What comes at the end isn't among the messages yet. */
  isHeld: boolean
}

/** This near to the end, the view stays there when messages come. */
const STICKY_PX = 80
/** As far below the last text as the end itself: further up, a short one may be out of view. */
const SEEN_PX = 32
/** This far from it, a button leads back. */
const AWAY_PX = 400
const ARCHIVE_PX = 80
/** More rows are drawn before the view reaches the first one. */
const DRAW_AHEAD_PX = 1600
/** More than that aren't kept for whoever stays at the end, where new ones come all day. */
const MOST_ROWS = 300
const ROWS_KEPT = 200
const GAP_PX = 8
/** For more unread than that, the chat isn't loaded page by page while the user begins to read. */
const MOST_UNREAD_ABOVE = 200
/** A list that became shorter scrolls too, but not this much further. */
const FAR_PX = 8
/** Whoever sends a file is taken to the end at once. When its upload ends he may read elsewhere. */
const UPLOADED: readonly (MediaKind | undefined)[] = ['image', 'video', 'file']
/** By these the user scrolls, also by less. */
const HANDS = ['wheel', 'touchstart', 'pointerdown', 'keydown']

/** The element of a row or, above it, the line that announces the unread. Keys are others' choice: no selectors. */
function rowTop(area: HTMLElement, key: string): number | undefined {
  const rows = area.querySelectorAll<HTMLElement>('[data-msg-key]')
  const row = [...rows].find((element) => element.dataset.msgKey === key)
  const line = row?.previousElementSibling
  return (line?.classList.contains('msgs-unread') ? line : row)?.getBoundingClientRect().top
}

/** How far down one sees: a picture that is still to come will push away what stands below it. */
function viewEnd(area: HTMLElement): number {
  const { top, bottom } = area.getBoundingClientRect()
  const pictures = [...area.querySelectorAll<HTMLElement>('[data-coming], .msg-media img')]
    .filter((picture) => !(picture instanceof HTMLImageElement && picture.complete))
    .map((picture) => picture.getBoundingClientRect())
  return Math.min(bottom, ...pictures.filter((picture) => picture.bottom > top).map((picture) => picture.top))
}

/** Whether what is in view now will still be, once its pictures have come. */
const staysInView = (area: HTMLElement) => viewEnd(area) === area.getBoundingClientRect().bottom

/** The last text that stands in the view, down to its end. */
function lastInView(area: HTMLElement | null, messages: readonly ChatMessage[]): ChatMessage | undefined {
  if (!area) return undefined
  const bottom = viewEnd(area)
  const rows = [...area.querySelectorAll<HTMLElement>('[data-msg-key]')]
  const row = rows.findLast((element) => element.getBoundingClientRect().bottom <= bottom)
  return messages.find((message) => messageIdentity(message) === row?.dataset.msgKey)
}

/** Whether the user has anything going on in a row. What lies over the page may have been opened there. */
const isInUse = (row: HTMLElement) =>
  row.contains(document.activeElement) ||
  getSelection()?.containsNode(row, true) ||
  [...row.querySelectorAll<HTMLMediaElement>('audio, video')].some(({ paused }) => !paused)

const writtenNow = (message: ChatMessage | undefined) => message?.mine && !UPLOADED.includes(message.mediaKind)

const distanceToEnd = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement) =>
  scrollHeight - scrollTop - clientHeight

/**
 * Which rows of one chat are drawn, and where the view stands among them:
 *
 * | The view stands                       | While                            | What comes or grows there                       |
 * | ------------------------------------- | -------------------------------- | ----------------------------------------------- |
 * | at the end                            | `sticks`                         | leaves it at the end                            |
 * | at the first text that he hasn't seen | `held`, until his hand or a jump | leaves that one at the top                      |
 * | anywhere else                         | neither                          | moves no row that he looks at (`viewAnchor.ts`) |
 */
export function useListScroll({ peer, messages, searching, target, isHeld }: ScrollOptions) {
  const { first, end, drawOlder, drawNewer, drawNewest, drawFrom, drawAround } = useDrawnRows(messages)
  /** How many texts were known to be unread when the user came. */
  const [unread] = useState(() => {
    const count = takeUnreadAnchor(peer)
    // Whatever is known has been read, or isn't what he came for. The archive may tell of more.
    if (target || count === 0) noteVisit(useSession.getState().jid ?? '', peer)
    return count
  })
  useLayoutEffect(() => noteShown(peer), [peer])
  const [visit, comeAgain] = useReducer((count: number) => count + 1, 0)
  const missed = useMemo(() => ({ visit, ...missedTexts(peer, messages) }), [peer, messages, visit])
  const unreadKey = missed.texts[0] && messageIdentity(missed.texts[0])
  const [away, setAway] = useState(false)
  const [seesEnd, setSeesEnd] = useState(true)
  const [pages, setPages] = useState(0)
  const area = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  /** Whether new content keeps the view at the end; not known before the first layout. */
  const sticks = useRef<boolean>(undefined)
  /** What he had missed, as far as it was here when the view last went by it. */
  const known = useRef<readonly string[]>([])
  /** The first text that he hasn't seen, until his hand or a jump: the pictures around it still grow. */
  const held = useRef<string>(undefined)
  const handled = useRef<SearchTarget>(null)
  /** He has left what he searched for, though the search is still open. */
  const leftSearch = useRef(false)
  const anchor = useRef<ViewAnchor>(undefined)
  /** Where the view stood after the last scroll. */
  const lastTop = useRef(0)
  /** How high the content was then. */
  const lastHeight = useRef(0)
  const lastRoom = useRef(0)
  const seen = useRef<{ count: number; newest?: string }>(undefined)

  const noteView = (element: HTMLElement) => {
    lastTop.current = element.scrollTop
    lastHeight.current = element.scrollHeight
    lastRoom.current = element.clientHeight
  }
  /** Every scroll that isn't the user's goes through here or `keepPlace`. */
  const scrollTo = (element: HTMLElement, top: number) => {
    element.scrollTop = top
    noteView(element)
    anchor.current?.mark('top')
  }
  const keepPlace = () => {
    lastTop.current += anchor.current?.restore() ?? 0
  }

  const isSearching = () => searching && !leftSearch.current

  const toBottom = () => {
    held.current = undefined
    sticks.current = true
    leftSearch.current = searching
    setAway(false)
    if (end < messages.length) drawNewest() // and then again
    else if (area.current) scrollTo(area.current, area.current.scrollHeight)
  }

  /** Brings a message to the top of the view; false while its row isn't drawn yet. */
  const place = (message: ChatMessage): boolean => {
    const element = area.current
    const index = messages.indexOf(message)
    if (!element || index < 0) return false
    if (index < first || index >= end) {
      drawAround(index)
      return false
    }
    const top = rowTop(element, messageIdentity(message))
    if (top === undefined) return false
    scrollTo(element, element.scrollTop + top - element.getBoundingClientRect().top - GAP_PX)
    return true
  }

  /** When the content changed, and not the place that the user chose. */
  const keepView = () => {
    const message = held.current && messages.find((each) => messageIdentity(each) === held.current)
    if (!message || !place(message)) keepPlace()
  }

  const showTarget = (wanted: SearchTarget) => {
    if (findContact(useSession.getState().contacts, peer)?.unread) readSoFar(peer)
    held.current = undefined
    sticks.current = false
    leftSearch.current = false
    const message = messages.find((each) => messageIdentity(each) === wanted.messageKey)
    if (message && place(message)) handled.current = wanted
  }

  /**
   * The archive may bring what was missed long after the chat was opened, and in any order. Whoever is at the end, or at
   * the line, goes to the first text that he hasn't seen. Whoever reads elsewhere stays there.
   */
  const followMissed = () => {
    const keys = missed.texts.map(messageIdentity)
    const came = keys.length > known.current.length && keys.find((key, n) => key !== known.current[n])
    if (held.current && held.current === known.current[0]) {
      held.current = unreadKey
      sticks.current = !unreadKey // it was read elsewhere, or taken back
    } else if (came && sticks.current) {
      held.current = came
      sticks.current = false
    }
    known.current = keys
  }

  /** Whether the end was in view before the newest message came, though the view doesn't stick to it. */
  const sawEnd = () => {
    const newestRow = content.current?.lastElementChild?.lastElementChild
    return (
      end === messages.length &&
      distanceToEnd(area.current!) - (newestRow?.getBoundingClientRect().height ?? 0) < STICKY_PX
    )
  }

  const isAllLoaded = () => findContact(useSession.getState().contacts, peer)?.mamComplete

  const settle = useEffectEvent(() => {
    if (sticks.current === undefined) {
      anchor.current = createViewAnchor(area.current!, content.current!)
      sticks.current = !target
    }
    const last = messages.at(-1)
    const newest = last && messageIdentity(last)
    // An older page makes the list longer too, but its newest message stays.
    const grew = seen.current !== undefined && messages.length > seen.current.count && newest !== seen.current.newest
    const hasWritten = grew && writtenNow(last)
    if (hasWritten || messages.length < (seen.current?.count ?? 0)) anchor.current!.foresee()
    seen.current = { count: messages.length, newest }

    if (!searching) followMissed()
    if (!sticks.current) keepView()
    if (!target) handled.current = null
    else if (handled.current?.messageKey !== target.messageKey || handled.current.requestId !== target.requestId)
      return showTarget(target)
    if (hasWritten) return toBottom()
    if (isSearching() || (target && !sticks.current)) return
    // While some of what he missed is still to come, it would go by above him.
    const awaitsMissed = held.current && !missed.isWhole && !isAllLoaded()
    if (sticks.current || (grew && !awaitsMissed && last !== missed.texts.at(-1) && sawEnd())) toBottom()
  })
  const isLoading = useSession(({ mamLoading }) => mamLoading[bareJid(peer)])
  /** Whether he stands where something had taken him past the rest. */
  const readsOn = () => {
    const left = firstLeft(peer, messages)
    const top = left && rowTop(area.current!, messageIdentity(left))
    const view = area.current!.getBoundingClientRect()
    return top !== undefined && top >= view.top && top < view.bottom
  }
  const lookForEnd = useEffectEvent(() => {
    const element = area.current!
    const isEndInView = end === messages.length && distanceToEnd(element) < SEEN_PX
    const isAtEnd = (isEndInView && staysInView(element)) || (sticks.current === true && !isSearching())
    setSeesEnd(isAtEnd || isEndInView)
    const inView = readsOn() && lastInView(element, messages)
    if (inView) readOn(peer, messages, inView)
    const isMoreComing = isLoading && missed.texts.length < unread
    const lastSeen = () => (target ? undefined : lastInView(area.current, messages))
    noteStanding(peer, isAtEnd && !isMoreComing && !isHeld ? 'end' : lastSeen)
  })
  useLayoutEffect(() => {
    settle()
    lookForEnd()
  }, [messages, first, end, searching, target, visit, isLoading, isHeld])
  useLayoutEffect(() => () => forgetStanding(peer), [peer])

  /** The phone was in a pocket: whoever had read everything finds the first text that came meanwhile. */
  const takeUp = useEffectEvent(() => {
    if (document.hidden || !sticks.current) return
    const { jid, contacts } = useSession.getState()
    // Whoever only looked something up in the middle of a talk goes on with it.
    noteVisit(jid ?? '', peer, Boolean(findContact(contacts, peer)?.unread))
    known.current = []
    comeAgain()
  })
  /** What was missed came while he looked at its end, and began above him: a turn of the wheel chose no place among it. */
  const takeBack = useEffectEvent((chat: string) => {
    if (chat !== bareJid(peer) || isSearching()) return
    const next = messages.slice(seenTexts(peer, messages).length).find(({ mine }) => !mine)
    const top = next && area.current && rowTop(area.current, messageIdentity(next))
    if (!next || (top ?? -Infinity) >= area.current!.getBoundingClientRect().top) return
    if (!held.current) sticks.current = true
    takeUp()
  })
  useEffect(() => onCaughtUp(takeBack), [])
  useEffect(() => {
    // Before anybody else hears of it, and marks the chat as read.
    window.addEventListener('visibilitychange', takeUp, true)
    // At a desk the chat stands open meanwhile, in front or beside another window.
    const ignore = onUserBack(() => {
      if (findContact(useSession.getState().contacts, peer)?.unread) takeUp()
    })
    return () => {
      window.removeEventListener('visibilitychange', takeUp, true)
      ignore()
    }
  }, [peer])

  const loadOlder = async () => {
    if (useSession.getState().mamLoading[bareJid(peer)] || isAllLoaded()) return
    const more = await loadOlderChatHistory(peer)
    log.debug('mam', 'scroll load older', { peer, more })
    if (more) setPages((count) => count + 1)
  }
  /** Calls are kept on the device. What was said between those above the oldest text is still in the archive. */
  const seesLoneCalls = () => {
    if (!messages[0]?.callEvent) return false
    const text = messages.find(({ callEvent }) => !callEvent)
    const top = text ? rowTop(area.current!, messageIdentity(text)) : Infinity
    return top !== undefined && top > area.current!.getBoundingClientRect().top
  }
  const loadAtTop = useEffectEvent(() => {
    if ((first === 0 && area.current!.scrollTop < ARCHIVE_PX) || seesLoneCalls()) void loadOlder()
  })
  // A page that brought nothing new leaves the view at the top, where no scroll would ask for the next one.
  useEffect(() => {
    if (pages > 0) loadAtTop()
  }, [pages])

  // A page without a history of its own opens the chat with its newest messages only.
  const loaded = useSession(({ contacts }) => findContact(contacts, peer)?.mamLoaded)
  const loadUnread = useEffectEvent(() => {
    const lacking = missed.isWhole ? 0 : unread - missed.texts.length
    if (lacking > 0 && lacking <= MOST_UNREAD_ABOVE && held.current) void loadOlder()
  })
  useEffect(() => loadUnread(), [loaded, unreadKey, pages])
  // Most of what a page holds may be receipts: its few messages don't fill the view, and no scroll asks for more. Where
  // others were drawn already, the page's own rows come a frame later.
  useEffect(() => {
    if (loaded) loadAtTop()
  }, [loaded, first])

  /** Draws more rows before the view gets to them. */
  const drawAhead = useEffectEvent(() => {
    const element = area.current
    if (!element) return
    if (first > 0 && element.scrollTop < DRAW_AHEAD_PX) drawOlder()
    else if (end < messages.length && distanceToEnd(element) < DRAW_AHEAD_PX) drawNewer()
  })

  const dropOldest = useEffectEvent(() => {
    const spare = end - first - ROWS_KEPT
    if (!sticks.current || end < messages.length || end - first <= MOST_ROWS) return
    const rows = [...area.current!.querySelectorAll<HTMLElement>('[data-msg-key]')].slice(0, spare)
    if (!document.querySelector('[aria-modal]') && !rows.some(isInUse)) drawFrom(first + spare)
  })

  const offerWayBack = useEffectEvent((element: HTMLElement) => {
    setAway(end < messages.length || (!sticks.current && distanceToEnd(element) > AWAY_PX))
    lookForEnd()
  })

  /** Else the pictures of what he had missed would take him past it as they grow. */
  const isAllShown = (element: HTMLElement) => !unreadKey || staysInView(element)

  const noteScroll = (element: HTMLElement) => {
    const moved = element.scrollTop - lastTop.current
    const shrunk = Math.max(0, lastHeight.current - element.scrollHeight)
    if (Math.abs(moved) >= FAR_PX + shrunk) held.current = undefined
    // Pictures change how far the end is; only the user decides whether to stay there, and leaves it by moving up. One
    // that shrinks before it grows moves the view up too, and both may happen before the browser tells of the scroll.
    const distance = distanceToEnd(element)
    const grown = Math.max(0, element.scrollHeight - lastHeight.current)
    const lost = Math.max(0, lastRoom.current - element.clientHeight) // a phone was turned
    const before = distance - grown - lost
    if (Math.abs(moved) >= 1 && !held.current)
      sticks.current =
        end === messages.length &&
        ((distance < STICKY_PX && isAllShown(element)) ||
          (sticks.current === true && (moved > 0 || before < STICKY_PX)))
    noteView(element)
    if (Math.abs(moved) >= 1) anchor.current?.mark('middle')
  }
  /** Browsers tell of a scroll only in the next frame. Rows that came before that would throw the view back. */
  const beforeChange = () => {
    const element = area.current
    if (element && Math.abs(element.scrollTop - lastTop.current) >= 1) noteScroll(element)
  }

  const afterScroll = useEffectEvent(() => {
    const element = area.current
    if (!element) return
    noteScroll(element)
    offerWayBack(element)
    drawAhead()
    loadAtTop()
  })

  /** The start reads a page of each chat too, and nobody scrolls when it ends. */
  const loadAmongCalls = useEffectEvent(() => {
    if (area.current && loaded && seesLoneCalls()) void loadOlder()
  })

  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      drawAhead()
      dropOldest()
      loadAmongCalls()
    })
    return () => cancelAnimationFrame(frame)
  }, [messages, first, end])

  const writeAtEnd = useEffectEvent(() => {
    readSoFar(peer)
    toBottom()
  })
  /** All that he had missed fits into the view: what comes next, and a keyboard, leave it at the end. */
  const stickToEnd = useEffectEvent(() => {
    const element = area.current!
    sticks.current = end === messages.length && distanceToEnd(element) < SEEN_PX && isAllShown(element)
  })
  const stay = useEffectEvent(() => {
    const element = area.current
    if (!element) return
    if (sticks.current && !isSearching()) toBottom()
    else keepView()
    noteView(element) // a shorter list moved the view, not the user
    offerWayBack(element)
  })
  useEffect(() => {
    const element = area.current!
    let frame = 0
    const onScroll = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        afterScroll()
      })
    }
    // Pictures come late, and the keyboard takes room.
    const observer = new ResizeObserver(() => stay())
    observer.observe(element)
    observer.observe(content.current!)
    // A picture grows between two frames. Made up for only after the next scroll, it would count as part of that one.
    const onPicture = () => stay()
    const onRequest = () => writeAtEnd()
    const letGo = () => {
      if (!held.current) return
      held.current = undefined
      stickToEnd()
      lookForEnd()
    }
    for (const hand of HANDS) element.addEventListener(hand, letGo, { passive: true })
    element.addEventListener('load', onPicture, true)
    element.addEventListener('scroll', onScroll, { passive: true })
    window.addEventListener(SCROLL_TO_BOTTOM, onRequest)
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
      element.removeEventListener('load', onPicture, true)
      element.removeEventListener('scroll', onScroll)
      for (const hand of HANDS) element.removeEventListener(hand, letGo)
      window.removeEventListener(SCROLL_TO_BOTTOM, onRequest)
    }
  }, [])

  /** To the message that another one quotes; false when it isn't here. */
  const goToQuoted = ({ replyToId = '', replyToFrom }: ChatMessage): boolean => {
    const quoted = findQuoted(messages, replyToId, replyToFrom)
    if (!quoted) return false
    const index = messages.indexOf(quoted)
    held.current = undefined
    if (index < first || index >= end) {
      sticks.current = false // or the newest rows would be drawn again at once
      flushSync(() => drawAround(index))
    }
    jumpToMessage(quoted.id, senderOf(quoted))
    return true
  }
  // While some of what he missed is still to come, older pages would move what he begins with.
  const shown = loaded && missed.isWhole ? messages.slice(first, end) : []
  const showQuoted = useQuoted(peer, shown, goToQuoted)

  const goToEnd = () => {
    forgetLeftOff(peer)
    toBottom()
  }

  const textSeen = (y: number, then: number) => {
    const row = anchor.current?.rowSeen(y, then) as HTMLElement | undefined
    const message = row && messages.find((each) => messageIdentity(each) === row.dataset.msgKey)
    return message && { row, message }
  }

  const layThere = (part: Element, y: number, then: number) => anchor.current?.layThere(part, y, then)

  return {
    area,
    content,
    first,
    end,
    unreadKey,
    away,
    seesEnd,
    beforeChange,
    goToEnd,
    loadOlder,
    showQuoted,
    textSeen,
    layThere,
  }
}
