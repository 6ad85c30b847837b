import { showToast } from '@/core/notify/toast'
import { observableStore } from '@/core/observableStore'
import { isHeardElsewhere } from '@/core/otherTabTalks'
import { port } from '@/core/ports'
import { signal } from '@/core/signal'

/** What records the user for somebody right now, each with what it does when a talk with others begins. */
const running = observableStore((): { interrupts: readonly (() => void)[] } => ({ interrupts: [] }))

/** A recording begins. The answer tells its end. */
export function noteRecording(interrupt: () => void): () => void {
  const entry = () => interrupt()
  running.setState(({ interrupts }) => ({ interrupts: [...interrupts, entry] }))
  return () => running.setState(({ interrupts }) => ({ interrupts: interrupts.filter((other) => other !== entry) }))
}

export const isRecording = (): boolean => running.getState().interrupts.length > 0
export const onRecordingChange = running.subscribe

const talks = signal()
/** A talk with others begins, or one that rings: they mustn't hear what plays here. */
export const onTalkBegins = talks.subscribe

/** What is said from now on isn't meant for whom the user records. */
export function interruptRecordings(): void {
  for (const interrupt of running.getState().interrupts) interrupt()
  talks.tell()
}

/** Whether others hear the microphone now: a recording would be said to them, too. */
export const isOverheard = port((): boolean => false)
/** Says so, and what he can do to record, or whatever he wanted. */
export const overheardText = (then = 'записывайте'): string =>
  `Вас слышат в разговоре${isHeardElsewhere() ? ' в другой вкладке' : ''}. Выключите там микрофон – и ${then}.`

/** Whether others are heard here: without headphones a recording has their words in it, too. */
export const areOthersHeard = port((): boolean => false)
/** Whoever records meanwhile knows it before he sends. */
export function tellOfOthers(): void {
  if (areOthersHeard()) showToast('Идёт разговор: без наушников в запись могут попасть и слова других.')
}
