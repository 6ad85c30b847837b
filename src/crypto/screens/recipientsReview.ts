import { useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { onAnnounced } from '@/core/appBus'
import { memberName, useNames } from '@/core/chatprefs/chatName'
import { bareJid, isCabinRoom } from '@/core/jid'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import type { ApprovalMember } from '@/crypto/screens/GroupOmemoApprovalDialog'
import { isOnDevices } from '@/crypto/manager/readingGap'
import { useReadingGaps, WHY_UNREAD } from '@/crypto/screens/readingGaps'
import { refuseInRoom, roomPeople, roomPeopleChanged } from '@/crypto/trust/roomPeople'
import { addRoomRecipient, loadRoomRecipients, MAX_READERS, saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { beginReview } from '@/xmpp/rooms/roomReview'

/** The people of a room as they were shown to the user. */
interface RecipientsReview {
  /** Bare JIDs, in order; without the account. */
  ids: readonly string[]
  members: readonly ApprovalMember[]
  /** The last word was a "no". Closing as after a "yes", the question would hide a slip of the finger. */
  endsWithNo?: boolean
}

/**
 * Whom the question is about, by bare address, with what the user said. In a cabin these are the people who are in it,
 * and it opens for all of them or for none.
 */
function askedAbout(account: string, room: string): ReadonlyMap<string, 'allowed' | 'refused' | 'met'> {
  const present = useSession.getState().getMucMemberBareJids(room)
  const known = roomPeople(account, room)
  if (!isCabinRoom(room))
    return new Map([...present.map((jid) => [jid, 'met'] as const), ...known].toSorted(([a], [b]) => (a < b ? -1 : 1)))
  return new Map(present.toSorted().map((jid) => [jid, known.get(jid) === 'allowed' ? 'allowed' : 'met']))
}

/** Where the list is full, those who are away go first. */
function readersAmong(room: string, asked: ReturnType<typeof askedAbout>): string[] {
  const present = useSession.getState().getMucMemberBareJids(room)
  const readers = [...asked].flatMap(([jid, word]) => (word === 'refused' ? [] : [jid]))
  const away = readers.filter((jid) => !present.includes(jid))
  return [
    ...readers.filter((jid) => present.includes(jid)),
    ...away.slice(0, Math.max(0, MAX_READERS - present.length)),
  ]
}

/** Whom the question is about stands first: the others may fill a phone's screen. */
const ORDER: readonly ApprovalMember['word'][] = ['met', 'allowed', 'refused']

export function groupRecipientsReview(account: string, room: string): RecipientsReview {
  const { contacts } = useSession.getState()
  const asked = askedAbout(account, room)
  const present = new Set(Object.values(contactByJid(contacts, room)?.mucOccupantJids ?? {}).map(bareJid))
  const members = [...asked].map(([jid, word]) => ({
    jid,
    name: memberName(room, jid),
    word,
    away: !present.has(jid),
  }))
  return {
    ids: [...asked.keys()],
    members: members.toSorted((a, b) => ORDER.indexOf(a.word) - ORDER.indexOf(b.word)),
  }
}

/** A word about a reader holds on this device alone. */
export const DECIDED_APART = 'На других ваших устройствах это решается отдельно.'
/** For the question itself: whom the phone keeps out, a new computer asks about like anybody else. */
export const REFUSED_APART = 'Отказ действует только на том устройстве, где вы отказали.'

const HASTE_MS = 1000

/** The shown list after a word about one of them. Read anew, it could put somebody else under a second press. */
const withWord = (shown: RecipientsReview, jid: string, word: ApprovalMember['word']): RecipientsReview => ({
  ...shown,
  members: shown.members.map((member) => (member.jid === jid ? { ...member, word } : member)),
})

const isAnyWaiting = (shown?: RecipientsReview) => shown?.members.some(({ word }) => word === 'met') ?? false

function onSaved(listener: () => void): () => void {
  const undo = [onAnnounced('tremzor-room-recipients', listener), roomPeopleChanged.subscribe(listener)]
  return () => undo.forEach((stop) => stop())
}

/** The people who wait for the user's decision. */
export const pendingRecipients = (account: string, room: string): string[] =>
  [...askedAbout(account, room)].flatMap(([jid, word]) => (word === 'met' ? [jid] : []))

/** The same, joined into a string that changes only with them; empty for nobody. */
export function usePendingRecipients(account: string, room: string): string {
  useSession(useShallow((session) => session.getMucMemberBareJids(room)))
  return useSyncExternalStore(onSaved, () => {
    const pending = account ? pendingRecipients(account, room) : []
    return pending.length > 0 ? JSON.stringify(pending) : ''
  })
}

/** Everybody who belongs to the room, there or not, by bare address. */
export function useRoomPeople(account: string, room: string): ReadonlySet<string> {
  const people = useSyncExternalStore(onSaved, () => [...roomPeople(account, room).keys()].join('\n'))
  return useMemo(() => new Set(people.split('\n').filter(Boolean)), [people])
}

/** Whom the user keeps from reading in the room, by name. */
export function useRefusedNames(account: string, room: string): string {
  const refused = useSyncExternalStore(onSaved, () =>
    [...roomPeople(account, room)].flatMap(([jid, word]) => (word === 'refused' ? [jid] : [])).join('\n'),
  )
  return useNames(() => (refused ? refused.split('\n').map((jid) => memberName(room, jid)) : []).join(', '))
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
  return useNames(() =>
    pending ? (JSON.parse(pending) as string[]).map((jid) => memberName(room, jid)).join(', ') : '',
  )
}

/**
 * The members who can't read the user's messages while others can, by name: they wait for his decision, or have no
 * keys. Empty as long as nobody can read. Into a cabin people are let before they have keys, which is nothing to tell.
 */
export function useLeftOut(account: string, room: string): string {
  const waiting = usePendingNames(account, room)
  const allowed = useAllowedPeople(account, room)
  const gaps = useReadingGaps(allowed)
  const isOnline = useSession(({ conn }) => conn === 'online')
  const keyless = useNames(() =>
    [...gaps]
      .flatMap(([jid, gap]) => {
        if (isOnDevices(gap) || (gap === 'silent' && !isOnline)) return []
        return `${memberName(room, jid)} (${WHY_UNREAD[gap]})`
      })
      .join(', '),
  )
  return allowed.size > 0 ? [waiting, !isCabinRoom(room) && keyless].filter(Boolean).join(', ') : ''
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

type ReviewFailure = 'changed' | 'not saved'

/**
 * The list that a dialog shows, unchanged while the room changes, and the user's decision on it. `changedText`: what to
 * say when the decision was about another list.
 */
export function useRecipientsApproval(account: string, room: string, changedText: string) {
  const pending = usePendingRecipients(account, room)
  const hasReaders = useAllowedPeople(account, room).size > 0
  const hasPeople = useRoomPeople(account, room).size > 0
  /** Also while nobody reads the user in a group, since he refused all. */
  const isUndecided = pending !== '' || (!isCabinRoom(room) && !hasReaders && hasPeople)
  const [review, setReview] = useState<RecipientsReview>()
  const isOpen = isUndecided || review?.endsWithNo === true
  const [error, setError] = useState('')
  /** The last press that may have put somebody else under the finger. */
  const heeded = useRef(-Infinity)
  /**
   * Whether a press comes so soon after it that it can't be meant for what has appeared since. Strangers can join in
   * between, and what they were allowed can't be taken back.
   */
  const isHasty = () => performance.now() - heeded.current < HASTE_MS

  function show(why = ''): void {
    setReview(groupRecipientsReview(account, room))
    setError(why)
  }

  function hide(): void {
    setReview(undefined)
    setError('')
  }
  if (!isOpen && review) hide()
  useReviewPause(room, review !== undefined)

  function failToSave(): ReviewFailure {
    setError('Не удалось сохранить разрешение. Попробуйте ещё раз.')
    return 'not saved'
  }

  /** Decides about one of them, while the others go on waiting. After the last one it goes on with who came since. */
  function decide(jid: string, allow: boolean): void {
    if (isHasty()) return
    try {
      if (allow) addRoomRecipient(account, room, jid)
      else refuseInRoom(account, room, [jid])
      const decided = review && { ...withWord(review, jid, allow ? 'allowed' : 'refused'), endsWithNo: !allow }
      const current = groupRecipientsReview(account, room)
      const goesOn = !isAnyWaiting(decided) && isAnyWaiting(current)
      if (goesOn) heeded.current = performance.now()
      setReview(goesOn ? current : decided)
      setError('')
    } catch {
      failToSave()
    }
  }

  /** Lets everybody read who was shown, and not refused; the answer names what prevented it. */
  function approve(): ReviewFailure | undefined {
    if (isHasty()) return undefined
    heeded.current = performance.now()
    const asked = askedAbout(account, room)
    if (JSON.stringify([...asked.keys()]) !== JSON.stringify(review?.ids)) {
      show(changedText)
      return 'changed'
    }
    try {
      saveRoomRecipients(account, room, readersAmong(room, asked))
      hide()
      return undefined
    } catch {
      return failToSave()
    }
  }

  return { pending, isOpen, review, error, show, hide, approve, decide, fail: setError }
}
