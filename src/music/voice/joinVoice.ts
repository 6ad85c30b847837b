import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { ENDS_GROUP_CALL } from '@/callui/group/groupCallView'
import { muteForTalkElsewhere } from '@/calls/lifecycle/ownTalks'
import { cabinModerationState } from '@/cabins/moderation/moderationState'
import { refreshCabinModeration } from '@/cabins/moderation/watchModeration'
import { userErrorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { setFields } from '@/core/setFields'
import { useSettings } from '@/core/settings/settingsStore'
import { RECIPIENT_REVIEW_NOTICE } from '@/cabins/voiceWaits'
import { showToast } from '@/core/notify/toast'
import { unlockMusicContext } from '@/music/player/musicContext'
import { type CabinStay, cabinStay, isCabinOpen, updateStay, type VoiceEntry } from '@/music/session/cabinSession'
import { rejoinRoom } from '@/music/session/rejoinCabin'
import { observeMic, silenceVoices } from '@/music/voice/feedMixer'
import {
  announceEntry,
  keepMicClosed,
  keepModeratorMute,
  startsMuted,
  syncMicAfterEntry,
  tellIfMuted,
} from '@/music/voice/microphoneRules'
import { listenerNotice } from '@/music/voice/microphoneTrouble'
import { feedCues, stopCues } from '@/music/voice/presenceCues'
import { recipientWaitNotice, WAITING_NOTICES } from '@/music/voice/recipientWait'
import { captureSession } from '@/xmpp/client/captureSession'

const UNCHECKED_TEXT = 'Не удалось проверить модерацию каюты. Повторите подключение.'

/** A wish to be heard ends with its minute: whoever still waits then has turned to something else, or his device slept. */
const WISH_MS = 60_000
const WISH_OVER = 'Не вошли в голос за минуту. Нажмите «Войти», чтобы попробовать ещё раз.'

const FIRST_RETRY_MS = 10_000

/** What the voice of the cabin would end. */
export function joinVoiceQuestion(): string | null {
  const room = cabinStay()?.room
  const elsewhere = roomCallManager.currentRoom ?? roomCallManager.joiningRoom
  return room && elsewhere && elsewhere !== room ? ENDS_GROUP_CALL : null
}

interface VoiceOptions {
  listenOnly?: boolean
}

/**
 * The user wants into the voice of the open cabin. Never rejects: the snapshot tells what is in the way. One attempt at
 * a time; more follow for a minute.
 */
export function enterCabinVoice({ listenOnly = false }: VoiceOptions = {}): Promise<void> {
  const stay = cabinStay()
  if (!stay || stay.closing || stay.voice === 'on') return Promise.resolve()
  stay.wishEnds = Date.now() + WISH_MS
  stay.endedAtDoor = false
  clearTimeout(stay.wishTimer)
  stay.wishTimer = setTimeout(() => giveUpIfLate(stay), WISH_MS)
  if (stay.entry) return stay.entry.done
  return tryVoice(stay, listenOnly)
}

/** True once the user can't be waiting for the voice any more. An attempt that runs may still ask for the microphone. */
function giveUpIfLate(stay: CabinStay): boolean {
  if (!isCabinOpen(stay) || !stay.wantsVoice || stay.voice !== 'off' || Date.now() < stay.wishEnds) return false
  const endedAtDoor = stay.notice === RECIPIENT_REVIEW_NOTICE
  endVoice(stay)
  const over = stay.error ? stay.notice : WISH_OVER
  updateStay(stay, { endedAtDoor, notice: endedAtDoor ? RECIPIENT_REVIEW_NOTICE : over })
  return true
}

function tryVoice(stay: CabinStay, listenOnly: boolean): Promise<void> {
  clearTimeout(stay.retryTimer)
  stay.retryTimer = undefined
  const entry: VoiceEntry = { done: Promise.resolve() }
  stay.entry = entry
  entry.done = enterVoice(stay, entry, listenOnly).finally(() => {
    if (stay.entry === entry) stay.entry = undefined
  })
  return entry.done
}

async function enterVoice(stay: CabinStay, entry: VoiceEntry, listenOnly: boolean): Promise<void> {
  const { room } = stay
  const { sameConnection } = captureSession()
  /** Whoever ended it owns the state from then on. */
  const isOurs = () => isCabinOpen(stay) && stay.entry === entry
  const isWanted = () => isOurs() && sameConnection()
  stopCues()
  await refreshCabinModeration()
  if (!isWanted()) {
    if (!isOurs()) return
    // Only the server connection broke: he still wants to be there when it is back.
    setFields(stay, { wantsVoice: true, listenOnly })
    return endAttempt(stay, null)
  }
  const moderation = cabinModerationState()
  if (moderation.room !== room || (moderation.status !== 'ready' && moderation.status !== 'legacy'))
    return endAttempt(stay, UNCHECKED_TEXT)
  keepModeratorMute(stay)
  setFields(stay, { wantsVoice: true, listenOnly })
  const notice = recipientWaitNotice(stay)
  if (notice) return updateStay(stay, { notice, error: null })
  muteForTalkElsewhere()
  updateStay(stay, { voice: 'joining', notice: null, error: null })
  announceEntry(stay)
  void unlockMusicContext()
  try {
    await enterMesh(stay, isWanted)
  } catch (error) {
    if (isWanted()) {
      log.warn('music', 'voice join failed', error)
      return endAttempt(stay, userErrorText(error))
    }
  }
  if (!isWanted()) {
    log.info('music', 'voice join dropped', { room })
    // Only the server connection broke: nobody else has taken over.
    if (isOurs()) endAttempt(stay, null)
    return
  }
  if (!isInVoice(room)) return updateStay(stay, { voice: 'off' })
  setFields(stay, { voice: 'on', failedEntries: 0 })
  feedCues()
  observeMic(roomCallManager.localVoiceMeterStream())
  syncMicAfterEntry(stay)
  keepMicClosed(stay)
  tellIfMuted(stay)
  updateStay(stay, {})
}

const isInVoice = (room: string) => roomCallManager.snapshot()?.room === room

/** With a microphone, or without one where there is none to use. */
async function enterMesh(stay: CabinStay, isWanted: () => boolean): Promise<void> {
  const { room, listenOnly } = stay
  const options = { silent: true, rejoinMuc: rejoinRoom }
  try {
    await roomCallManager.join(room, { ...options, listenOnly, ...(!listenOnly && { startMuted: startsMuted(stay) }) })
  } catch (error) {
    const notice = listenerNotice(error)
    if (!isWanted() || listenOnly || !notice) throw error
    log.warn('music', 'no microphone, joining voice as listener', error)
    stay.listenOnly = true
    await roomCallManager.join(room, { ...options, listenOnly: true })
    if (!isWanted()) return
    stay.notice = notice
    showToast(notice)
  }
}

/** While the user still wants to be in voice it is tried again, ever more seldom. */
function endAttempt(stay: CabinStay, error: string | null): void {
  updateStay(stay, { voice: 'off', error })
  if (!stay.wantsVoice || giveUpIfLate(stay)) return
  stay.retryTimer = setTimeout(() => retryVoice(stay), FIRST_RETRY_MS * 2 ** stay.failedEntries++)
}

/** The user has allowed people of the cabin. Whoever compares fingerprints first needs more than a minute. */
export function goInOnceAllowed(stay: CabinStay): void {
  if (stay.endedAtDoor && !roomCallManager.busyElsewhere(stay.room))
    void enterCabinVoice({ listenOnly: useSettings.getState().cabinListenOnly })
}

/** Something is better than at the last attempt. */
export function retryVoice(stay: CabinStay): void {
  clearTimeout(stay.retryTimer)
  stay.retryTimer = undefined
  resumeVoice(stay)
}

/** Enters the voice that the user wants, once nothing is in the way any more. */
export function resumeVoice(stay: CabinStay): void {
  if (!isCabinOpen(stay) || !stay.wantsVoice || stay.voice !== 'off' || stay.entry || stay.retryTimer) return
  if (giveUpIfLate(stay)) return
  const notice = recipientWaitNotice(stay)
  if (notice) {
    if (notice !== stay.notice) updateStay(stay, { notice })
  } else if (roomCallManager.busyElsewhere(stay.room)) {
    if (WAITING_NOTICES.includes(stay.notice)) updateStay(stay, { notice: null })
  } else void tryVoice(stay, stay.listenOnly)
}

/** The voice is over, whoever ended it. */
export function endVoice(stay: CabinStay): void {
  clearTimeout(stay.retryTimer)
  clearTimeout(stay.wishTimer)
  stopCues()
  silenceVoices()
  const over = {
    endedAtDoor: false,
    entry: undefined,
    retryTimer: undefined,
    wantsVoice: false,
    listenOnly: false,
    failedEntries: 0,
    notice: WAITING_NOTICES.includes(stay.notice) ? null : stay.notice, // nothing follows any more
  }
  updateStay(stay, { ...over, voice: 'off' })
}

export async function leaveCabinVoice(): Promise<void> {
  const stay = cabinStay()
  if (!stay) return
  const isThere = [roomCallManager.currentRoom, roomCallManager.joiningRoom].includes(stay.room)
  endVoice(stay) // at once: whoever comes back in the next moment starts anew
  if (isThere) await roomCallManager.leave()
}
