/*
 * Measures how long the program takes to show 300 chats, once with 20,000 messages behind them and
 * once with none. Both states are prepared a single time and started in turns. The timer is shared
 * with the bench of many cabins.
 */
import type { Desk } from './desk'
import { ratioRow, type Row, RUNS } from './row'
import { NEWEST_TEXT, storeChats } from './storedChats'

const CHATS = 300
const MESSAGES = 20_000

const withChats = (desk: Desk, messages: number) => {
  // Rounds the running total, not each length, so the sum stays exact: 20,000 over 300 chats gives
  // 67, 66, 67 and so on, where rounding 66.67 each time would give 20,100.
  const upTo = (chat: number) => Math.round((messages * chat) / CHATS)
  const lengths = Array.from({ length: CHATS }, (_, n) => [`friend${n}`, upTo(n + 1) - upTo(n)] as const)
  return desk.prepare((sitting) => storeChats(sitting, Object.fromEntries(lengths)))
}

/** From the page's first moment until that many chats have their rows, with this last line. */
export const startUp = (desk: Desk, count: number, lastLine: string): Promise<number> =>
  desk.measure(({ run }) =>
    run(({ page }) =>
      page.evaluate(
        ([chats, text]) => {
          const lines = () => [...document.querySelectorAll('.chat-row:not(.saved) .chat-row-preview')]
          // The page's clock starts with its loading, so the time of the paint is already the
          // duration.
          return probes.paintedWith(() => lines().filter((line) => line.textContent.includes(text)).length >= chats)
        },
        [count, lastLine] as const,
      ),
    ),
  )

/** The program of somebody with hundreds of chats. */
export async function manyChats(desk: Desk): Promise<Row[]> {
  const [full, empty] = [await withChats(desk, MESSAGES), await withChats(desk, 0)]
  const [long, short]: [number[], number[]] = [[], []]
  for (let run = 0; run < RUNS; run++) {
    long.push(await startUp(full, CHATS, NEWEST_TEXT))
    short.push(await startUp(empty, CHATS, ''))
  }
  const what =
    'starts the program with 300 chats and 20,000 stored messages, until the rows stand with their last lines'
  return [ratioRow({ what, beside: 'the same contacts without history', unit: 'ms', most: 1.5 }, long, short)]
}
