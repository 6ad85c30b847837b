import { useEffect, useRef, useState } from 'react'
import { sendAttachments } from '@/chat/composer/sendAttachments'
import { startVoiceRecording, type VoiceRecording } from '@/chat/composer/voiceRecording'
import { addPendingAttachments, makePendingAttachment } from '@/chat/drafts/pendingAttachments'
import { log } from '@/core/log/logger'
import { hapticHeavy } from '@/core/mobile/haptics'
import { showToast } from '@/core/notify/toast'
import { requestGeneration } from '@/core/requestGeneration'
import { isCurrentFileOwner } from '@/media/outbox/fileOutbox'

interface Running {
  /** Fixed at the start: the open chat may change while a locked recording runs. */
  chat: string
  /** Goes on without a finger on the button. */
  locked: boolean
  seconds: number
}

/** What was said can't be picked again: one that doesn't leave stays in the pack, like any file. */
async function sendVoice(owner: string, chat: string, file: File): Promise<void> {
  const voice = { ...makePendingAttachment(file, file.name), spoken: true }
  const tooLarge = await sendAttachments({ owner, chat }, [voice])
  if (tooLarge) addPendingAttachments([voice])
}

/** Voice messages of one account. They outlive a change of the open chat, but not the composer. */
export function useVoiceMessage(owner: string) {
  const [running, setRunning] = useState<Running>()
  const [sendingTo, setSendingTo] = useState<string>()
  const recording = useRef<{ voice: VoiceRecording; chat: string; locked: boolean }>(undefined)
  const [requests] = useState(requestGeneration)

  useEffect(
    () => () => {
      requests.retire()
      recording.current?.voice.discard()
      recording.current = undefined
    },
    [owner, requests],
  )

  const counting = running !== undefined
  useEffect(() => {
    if (!counting) return
    const advance = () => setRunning((shown) => shown && { ...shown, seconds: shown.seconds + 1 })
    const timer = setInterval(advance, 1000)
    return () => clearInterval(timer)
  }, [counting])

  function take(): { voice: VoiceRecording; chat: string } | undefined {
    const taken = recording.current
    recording.current = undefined
    setRunning(undefined)
    return taken
  }

  async function recordVoiceMessage(chat: string, { locked = false } = {}): Promise<void> {
    const latest = requests.begin()
    const isCurrent = () => latest() && isCurrentFileOwner(owner)
    try {
      const voice = await startVoiceRecording(isCurrent)
      if (!voice) return
      recording.current = { voice, chat, locked }
      setRunning({ chat, locked, seconds: 0 })
    } catch (error) {
      log.warn('media', 'microphone did not open', { error }) // the system says why in English
      if (isCurrent()) showToast('Нет доступа к микрофону')
    }
  }

  async function stopAndSendVoice(): Promise<void> {
    const taken = take()
    if (!taken) return
    const { voice, chat } = taken
    setSendingTo(chat)
    const file = await voice.finish()
    if (file) await sendVoice(owner, chat, file)
    setSendingTo(undefined)
  }

  function cancelVoice(): void {
    if (!recording.current) return
    requests.retire()
    take()?.voice.discard()
    hapticHeavy()
  }

  function lock(): void {
    if (!recording.current) return
    recording.current.locked = true
    setRunning((shown) => shown && { ...shown, locked: true })
  }

  return {
    running,
    /** The chat that a finished message is on its way to. */
    sendingTo,
    /** What holds right now, for gestures that are faster than the screen. */
    now: () => recording.current,
    recordVoiceMessage,
    stopAndSendVoice,
    cancelVoice,
    lock,
  }
}

export type VoiceMessage = ReturnType<typeof useVoiceMessage>
