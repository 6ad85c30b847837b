import { takeReply } from '@/chat/composer/sendComposed'
import { startVoiceRecording, type VoiceRecording } from '@/chat/composer/voiceRecording'
import { accountReset } from '@/core/account/accountReset'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { hapticHeavy } from '@/core/mobile/haptics'
import { restInPocket } from '@/core/mobile/pocket'
import { showFailure } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { observableStore } from '@/core/observableStore'
import { holdPage } from '@/core/pageHolds'
import { PartMissing } from '@/core/partMissing'
import { isOverheard, noteRecording, overheardText, tellOfOthers } from '@/core/recordings'
import { requestGeneration } from '@/core/requestGeneration'
import { holdFile, isCurrentFileOwner, sendFiles } from '@/media/outbox/fileOutbox'
import type { WaitingFile } from '@/media/outbox/keptFiles'
import { microphoneErrorText } from '@/media/recorder/microphoneErrorText'

/* The voice message that is being recorded: one for the window, wherever the user looks meanwhile. */

interface Running {
  owner: string
  /** Fixed at the start: the open chat may change while a locked recording runs. */
  chat: string
  /** Goes on without a finger on the button. */
  locked: boolean
  seconds: number
  /** The microphone ended by itself: the user decides about what was said so far. */
  broken?: boolean
  /** The phone is in a pocket, or shows something else. */
  rests?: boolean
}

interface VoiceState {
  running?: Running
  /** How many composers are on the screen. Each shows the recording. */
  composers: number
}

export const useVoice = observableStore<VoiceState>(() => ({ composers: 0 }))

let recording: VoiceRecording | undefined
/** A recording whose microphone is just being opened. */
let opening: Pick<Running, 'locked'> | undefined
let counting: ReturnType<typeof setInterval> | undefined
let leave: (() => void) | undefined
const requests = requestGeneration()

/** What holds right now, for gestures that are faster than the screen. */
export const runningVoice = (): Running | undefined => useVoice.getState().running

/** Whether it ends with the finger on the button. */
export const isVoiceHeld = (): boolean => (runningVoice() ?? opening)?.locked === false

const change = (changes: Partial<Running>) =>
  useVoice.setState(({ running }) => ({ running: running && { ...running, ...changes } }))

export async function recordVoiceMessage(owner: string, chat: string, { locked = false } = {}): Promise<void> {
  if (isOverheard()) return showToast(overheardText())
  const latest = requests.begin()
  const isCurrent = () => latest() && isCurrentFileOwner(owner)
  const begun = (opening = { locked })
  try {
    const voice = await startVoiceRecording(isCurrent, () => latest() && noteBroken())
    if (!voice) return
    if (isOverheard()) {
      voice.discard() // a talk began while the microphone opened
      return showToast(overheardText())
    }
    recording = voice
    const leaveRecordings = noteRecording(() => void setVoiceAside())
    const letPageGo = holdPage()
    const leavePocket = restInPocket((rests) => {
      if (runningVoice()?.broken) return false
      voice.rest(rests)
      change({ rests })
      return true
    })
    leave = () => {
      leaveRecordings()
      letPageGo()
      leavePocket()
    }
    useVoice.setState({ running: { owner, chat, seconds: 0, ...begun } })
    tellOfOthers()
    counting = setInterval(() => {
      const { seconds = 0, rests } = runningVoice() ?? {}
      if (!rests) change({ seconds: seconds + 1 })
    }, 1000)
  } catch (error) {
    log.warn('media', 'microphone did not open', { error })
    const reason = error instanceof PartMissing ? undefined : microphoneErrorText(error)
    if (isCurrent()) showFailure(error, reason)
  } finally {
    if (opening === begun) opening = undefined
  }
}

function noteBroken(): void {
  clearInterval(counting)
  change({ broken: true, locked: true })
}

export function lockVoice(): void {
  if (opening) opening.locked = true
  change({ locked: true })
}

/** Nobody waits any more for a microphone that is just being opened: it would listen to the room. */
function takeRecording(): VoiceRecording | undefined {
  requests.retire()
  const taken = recording
  clearInterval(counting)
  leave?.()
  recording = opening = leave = undefined
  useVoice.setState({ running: undefined })
  return taken
}

const spoken = ({ owner, chat }: Running, file: File): WaitingFile => ({
  replyTo: takeReply(chat),
  owner,
  to: chat,
  file,
  name: file.name,
  mime: file.type,
  spoken: true,
  messageId: makeId('m'),
})

/** A talk with others begins: what was said so far waits in the pack, and the user decides. */
async function setVoiceAside(): Promise<void> {
  const running = runningVoice()
  const file = await takeRecording()?.finish()
  if (!running || !file || !isCurrentFileOwner(running.owner)) return
  const why = 'Разговор прервал запись. Она ждёт в том же чате.'
  holdFile(spoken(running, file), why)
  showToast(why)
}

export async function stopAndSendVoice(): Promise<void> {
  if (opening) showToast('Запись слишком короткая или пустая', { brief: true })
  const running = runningVoice()
  const voice = takeRecording()
  if (!running || !voice) return
  const file = await voice.finish()
  if (file) await sendFiles([spoken(running, file)])
}

export const cancelVoice = (): void => takeRecording()?.discard()

/** Nobody says it again like that, and one slip of the thumb throws it away. */
export function offerRecording(said: () => WaitingFile): void {
  const takeUp = () => {
    const file = said()
    if (isCurrentFileOwner(file.owner)) holdFile(file)
  }
  showToast('Запись удалена', { action: { label: 'Вернуть', onClick: takeUp } })
}

/** By the button, which lies beside «Отправить», or by a thumb that rolled aside while its owner spoke. */
export async function putVoiceAway(): Promise<void> {
  const running = runningVoice()
  hapticHeavy()
  const file = await takeRecording()?.finish()
  if (running && file && isCurrentFileOwner(running.owner)) offerRecording(() => spoken(running, file))
}

accountReset.join(cancelVoice)

/** A composer is on the screen until the answer is called. What a finger holds ends with it. */
export function showComposer(): () => void {
  const count = (more: number) => useVoice.setState(({ composers }) => ({ composers: composers + more }))
  count(1)
  return () => {
    count(-1)
    if (!runningVoice()?.locked) cancelVoice()
  }
}
