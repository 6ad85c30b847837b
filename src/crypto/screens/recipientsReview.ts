import { useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { onAnnounced } from '@/core/appBus'
import { roomMemberName } from '@/core/chatprefs/roomNames'
import { bareJid, isCabinRoom } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import type { ApprovalMember } from '@/crypto/screens/GroupOmemoApprovalDialog'
import { useReadingGaps, WHY_UNREAD } from '@/crypto/screens/readingGaps'
import {
  addRoomRecipient,
  loadRoomRecipients,
  MAX_RECIPIENTS,
  saveRoomRecipients,
  unconfirmedRoomRecipients,
} from '@/crypto/trust/roomRecipients'
import { beginReview } from '@/xmpp/rooms/roomReview'

/** The members of a room as they were shown to the user. */
export interface RecipientsReview {
  /** Bare JIDs, in order; without the account. */
  ids: readonly string[]
  members: readonly ApprovalMember[]
}

/**
 * Whom an approval is about. In groups those who are away keep what they were allowed; where the list is full they go
 * first. A cabin is for those who are in it.
 */
function reviewedIds(account: string, room: string): string[] {
  const present = useSession.getState().getMucMemberBareJids(room)
  if (isCabinRoom(room)) return present.toSorted()
  const away = loadRoomRecipients(account, room).filter((jid) => jid !== bareJid(account) && !present.includes(jid))
  return [...present, ...away.slice(0, Math.max(0, MAX_RECIPIENTS - present.length))].toSorted()
}

/** The people whom a message to the room is encrypted for, by what the user calls them. */
export function groupRecipientsReview(account: string, room: string): RecipientsReview {
  const { contacts } = useSession.getState()
  const ids = reviewedIds(account, room)
  const pending = new Set(unconfirmedRoomRecipients(account, room, ids))
  const members = ids.map((jid) => ({ jid, name: roomMemberName(contacts, room, jid), pending: pending.has(jid) }))
  return { ids, members }
}

const HASTE_MS = 1000

/**
 * Whether a press comes so soon after the last one that it can't be meant for what has appeared since. Strangers can
 * join in between, and what they were allowed can't be taken back.
 */
export function useHaste(): () => boolean {
  const heeded = useRef(-Infinity)
  return () => {
    const now = performance.now()
    if (now - heeded.current < HASTE_MS) return true
    heeded.current = now
    return false
  }
}

/** The shown list with one more person who may read. Read anew, it could put somebody else under a second press. */
export const withAllowed = (shown: RecipientsReview, jid: string): RecipientsReview => ({
  ...shown,
  members: shown.members.map((member) => (member.jid === jid ? { ...member, pending: false } : member)),
})

export const sameMembers = (a: RecipientsReview, b: RecipientsReview): boolean =>
  JSON.stringify(a.ids) === JSON.stringify(b.ids)

const onSaved = (listener: () => void) => onAnnounced('tremzor-room-recipients', listener)

/** The members who wait for the user's decision, joined into a string that changes only with them; empty for nobody. */
export function usePendingRecipients(account: string, room: string): string {
  const ids = useSession(useShallow((session) => session.getMucMemberBareJids(room).toSorted()))
  return useSyncExternalStore(onSaved, () => {
    const pending = account ? unconfirmedRoomRecipients(account, room, ids) : []
    return pending.length > 0 ? JSON.stringify(pending) : ''
  })
}

/** Whom the user allowed in the room besides himself, read once for all of its messages. */
export function useAllowedPeople(account: string, room: string): ReadonlySet<string> {
  const allowed = useSyncExternalStore(onSaved, () => loadRoomRecipients(account, room).join('\n'))
  return useMemo(
    () => new Set(allowed.split('\n').filter((jid) => jid && jid !== bareJid(account))),
    [account, allowed],
  )
}

/** The same people by name. */
function usePendingNames(account: string, room: string): string {
  const pending = usePendingRecipients(account, room)
  return useSession(({ contacts }) =>
    pending ? (JSON.parse(pending) as string[]).map((jid) => roomMemberName(contacts, room, jid)).join(', ') : '',
  )
}

/**
 * The members who can't read the user's messages while others can, by name: they wait for his decision, or have no
 * keys. Empty as long as nobody can read. In a cabin, one who waits keeps the messages from all.
 */
export function useLeftOut(account: string, room: string): string {
  const waiting = usePendingNames(account, room)
  const allowed = useAllowedPeople(account, room)
  const gaps = useReadingGaps(allowed)
  const keyless = useSession(({ contacts, conn }) =>
    [...gaps]
      .flatMap(([jid, gap]) => {
        if (gap === 'newDevice' || gap === 'refused' || (gap === 'silent' && conn !== 'online')) return []
        return `${roomMemberName(contacts, room, jid)} (${WHY_UNREAD[gap]})`
      })
      .join(', '),
  )
  return allowed.size > 0 && !isCabinRoom(room) ? [waiting, keyless].filter(Boolean).join(', ') : ''
}

/** Whom somebody who talks in a cabin doesn't hear yet, in words; empty for nobody. */
export function useCabinGuests(account: string, room: string): string {
  const names = usePendingNames(account, room)
  const isOne = !usePendingRecipients(account, room).includes(',')
  return names && `${isOne ? 'В каюту пришёл новый участник' : 'В каюту пришли новые участники'}: ${names}`
}
export const HEARD_WHEN_ALLOWED = 'Вы услышите друг друга, когда разрешите связь.'

/** While the list is shown, messages that wait for these people aren't sent as soon as the first is allowed. */
export const useReviewPause = (room: string, shown: boolean): void =>
  useLayoutEffect(() => (shown ? beginReview(room) : undefined), [room, shown])

export type ReviewFailure = 'changed' | 'not saved'

/**
 * The list that a dialog shows, unchanged while the room changes, and the user's decision on it. `changedText`: what to
 * say when the decision was about another list.
 */
export function useRecipientsApproval(account: string, room: string, changedText: string) {
  const pending = usePendingRecipients(account, room)
  const [review, setReview] = useState<RecipientsReview>()
  const [error, setError] = useState('')
  const isHasty = useHaste()

  function show(why = ''): void {
    setReview(groupRecipientsReview(account, room))
    setError(why)
  }

  function hide(): void {
    setReview(undefined)
    setError('')
  }
  if (!pending && review) hide()
  useReviewPause(room, review !== undefined)

  function failToSave(): ReviewFailure {
    setError('Не удалось сохранить разрешение. Попробуйте ещё раз.')
    return 'not saved'
  }

  /** Lets one of them read, while the others go on waiting. */
  function approveOne(jid: string): void {
    try {
      addRoomRecipient(account, room, jid)
      setReview((shown) => shown && withAllowed(shown, jid))
      setError('')
    } catch {
      failToSave()
    }
  }

  /** Saves exactly what was shown; the answer names what prevented it. */
  function approve(): ReviewFailure | undefined {
    if (isHasty()) return undefined
    const ids = reviewedIds(account, room)
    if (JSON.stringify(ids) !== JSON.stringify(review?.ids)) {
      show(changedText)
      return 'changed'
    }
    try {
      saveRoomRecipients(account, room, ids)
      return undefined
    } catch {
      return failToSave()
    }
  }

  return { pending, review, error, show, hide, approve, approveOne, fail: setError }
}
