import { senderOf } from '@/core/session/messageOrder'
import { dayKey } from '@/chat/list/timeLabels'
import { type ChatMessage, writerOf } from '@/core/session/chatMessage'

const FOLLOW_UP_MS = 300_000

export const startsNewDay = (message: ChatMessage, previous: ChatMessage | undefined): boolean =>
  !previous || dayKey(previous.ts) !== dayKey(message.ts)

/** Whether a message joins the one before it: the same sender went on within minutes. */
export const isFollowUp = (message: ChatMessage, previous: ChatMessage | undefined): boolean =>
  previous !== undefined &&
  Math.abs(message.ts - previous.ts) < FOLLOW_UP_MS &&
  !message.retracted &&
  !previous.retracted &&
  message.mine === previous.mine &&
  senderOf(message) === senderOf(previous) &&
  (message.mine || writerOf(message) === writerOf(previous)) && // a nick passes from one to another
  !startsNewDay(message, previous)
