import { Fragment, memo, useEffect, useMemo, useState } from 'react'
import { dayLabel } from '@/chat/list/timeLabels'
import { closedWords } from '@/chat/messages/closedRows'
import { isFollowUp, startsNewDay } from '@/chat/messages/listModel'
import { MessageRow } from '@/chat/messages/MessageRow'
import { type Block, regroup } from '@/chat/messages/rowBlocks'
import type { RepairView, RowChat } from '@/chat/messages/rowContract'
import { useSteadyRecord } from '@/chat/messages/steadyProps'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity, placeOf } from '@/core/session/messageOrder'

/** What all rows are told. Keys are identities of messages. */
interface RowsView {
  chat: RowChat
  today: number
  repair: RepairView
  selectedKeys: ReadonlySet<string>
  unreadKey: string | undefined
  foundKey: string | undefined
  reactingKey: string | undefined
  readersKey: string | undefined
  /** The place above which messages are still being loaded. */
  gapAbove: number | undefined
  /** By message key, as `closedWords` tells. */
  closed: Readonly<Record<string, string>>
}

interface MessageRowsProps extends Omit<RowsView, 'closed'> {
  messages: readonly ChatMessage[]
  /** The places between which they are drawn. */
  first: number
  end: number
}

/** The drawn rows with the lines between them, in blocks: thousands cost a frame or a key press no more than a few. */
export function MessageRows({ messages, first, end, ...fields }: MessageRowsProps) {
  const closed = useSteadyRecord(useMemo(() => closedWords(messages), [messages]))
  const view = useSteadyRecord({ ...fields, closed })
  const [kept, keep] = useState<readonly Block[]>([])
  const blocks = regroup(kept, messages.slice(first, end))
  if (blocks !== kept) keep(blocks)
  return blocks.map((block, n) => (
    <RowBlock
      key={block.key}
      view={view}
      messages={block.messages}
      before={blocks[n - 1]?.messages.at(-1) ?? messages[first - 1]}
      after={blocks[n + 1]?.messages[0] ?? messages[end]}
      growing={n === 0 || n === blocks.length - 1}
    />
  ))
}

/** A skipped block keeps the height that it had last, so it must have been painted once. */
function usePaintedOnce(): boolean {
  const [painted, setPainted] = useState(false)
  useEffect(() => {
    let frame = requestAnimationFrame(() => (frame = requestAnimationFrame(() => setPainted(true))))
    return () => cancelAnimationFrame(frame)
  }, [])
  return painted
}

const isGapBetween = (above: ChatMessage | undefined, below: ChatMessage, gapAbove = Infinity): boolean =>
  above !== undefined && placeOf(above) < gapAbove && placeOf(below) >= gapAbove

interface RowBlockProps {
  view: RowsView
  messages: readonly ChatMessage[]
  before: ChatMessage | undefined
  after: ChatMessage | undefined
  growing: boolean
}

const RowBlock = memo(function RowBlock({ view, messages, before, after, growing }: RowBlockProps) {
  const keys = messages.map(messageIdentity)
  const reacting = keys.some((key) => key === view.reactingKey) // the quick reactions may hang out of it
  const skippable = usePaintedOnce() && !growing && !reacting
  return (
    <div className={`msgs-block${skippable ? ' msgs-skippable' : ''}`}>
      {messages.map((message, n) => {
        const [previous, next, key] = [messages[n - 1] ?? before, messages[n + 1] ?? after, keys[n]!]
        return (
          <Fragment key={key}>
            {startsNewDay(message, previous) && <div className="msgs-day">{dayLabel(message.ts, view.today)}</div>}
            {isGapBetween(previous, message, view.gapAbove) && (
              <div className="msgs-day">Загружаем пропущенные сообщения…</div>
            )}
            {key === view.unreadKey && <div className="msgs-unread">Непрочитанные</div>}
            <MessageRow
              chat={view.chat}
              message={message}
              followUp={key !== view.unreadKey && isFollowUp(message, previous)}
              followed={next !== undefined && isFollowUp(next, message) && messageIdentity(next) !== view.unreadKey}
              found={key === view.foundKey}
              selected={view.selectedKeys.has(key)}
              reacting={key === view.reactingKey}
              readersOpen={key === view.readersKey}
              repair={message.omemoError ? view.repair : undefined}
              closed={view.closed[key]}
            />
          </Fragment>
        )
      })}
    </div>
  )
})
