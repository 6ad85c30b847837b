/*
 * Keeps the chat of the current channel. What the user writes takes the same path as what comes
 * from others: it is merged by id, put in order, cut to the newest and saved. Outside a channel
 * nothing is taken in or sent.
 */
import { sameItems } from '@/core/sameItems'
import { saveShuttle } from '@/domvara/ports'
import type { ShuttleChatMessage } from '@/domvara/state/records'
import { newShuttleId } from '@/domvara/state/shuttleId'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, NOT_ACTIVE, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

const MOST_MESSAGES = 200
const TEXT_LENGTH = 2000

/** A time that is none would take the whole screen down. */
const isDated = ({ at }: ShuttleChatMessage) => !Number.isNaN(new Date(at).getTime())

/** In the order of writing; of two with one id the known one stays. */
export function mergeChat(
  current: readonly ShuttleChatMessage[],
  incoming: readonly ShuttleChatMessage[],
): ShuttleChatMessage[] {
  const byId = new Map(current.map((message) => [message.id, message]))
  // Only incoming messages are checked for a date; those already in the list are taken as they
  // are.
  for (const message of incoming.filter(isDated)) if (!byId.has(message.id)) byId.set(message.id, message)
  // Equal times are ordered by id, so that windows agree on the order. The cut comes after
  // sorting: of 203 messages the three oldest go, even if they have just arrived.
  return [...byId.values()].toSorted((a, b) => a.at - b.at || a.id.localeCompare(b.id)).slice(-MOST_MESSAGES)
}

export function receiveChat(messages: readonly ShuttleChatMessage[]): void {
  const { channelId, chat } = getShuttleState()
  if (!channelId) return
  const merged = mergeChat(chat, messages)
  // The merge makes a new array each time, so the items are compared. A repeated delivery then
  // neither wakes the listeners nor saves again.
  if (sameItems(merged, chat)) return
  setShuttleState({ chat: merged })
  void saveShuttle()
}

export function sendChat(text: string, replyTo: string | null): ShuttleResult {
  const { channelId, selfId, deviceId, displayName } = getShuttleState()
  if (!channelId) return NOT_ACTIVE
  // Trimmed before the cut, so spaces at the front don't use up the 2000 characters.
  const said = text.trim().slice(0, TEXT_LENGTH)
  if (!said) return refused('Пустое сообщение не отправить.')
  receiveChat([{ id: newShuttleId(), from: selfId, deviceId, name: displayName, text: said, at: Date.now(), replyTo }])
  return DONE
}
