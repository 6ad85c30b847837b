import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { deviceSession } from '@/cabins/deviceSession'
import { mayUseMicrophone } from '@/cabins/moderation/moderationState'
import { resetCabinModeration, watchCabinModeration } from '@/cabins/moderation/watchModeration'
import { CabinEntryError, joinMusicRoomMuc, roomInfo } from '@/cabins/rooms/cabinRooms'
import { lengthenHistory } from '@/cabins/rooms/createCabinRoom'
import { bareJid, isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSettings } from '@/core/settings/settingsStore'
import { cabinMusic } from '@/music/host/cabinMusic'
import { isListedIn, nickOf } from '@/music/session/cabinPeople'
import { type CabinStay, cabinStay, changed, setCabinStay } from '@/music/session/cabinSession'
import { closeCabin, forgetSession, openings } from '@/music/session/closeCabin'
import { followCabin } from '@/music/session/followCabin'
import { enterCabinVoice } from '@/music/voice/joinVoice'
import { keepModeratorMute } from '@/music/voice/microphoneRules'
import { captureSession } from '@/xmpp/client/captureSession'
import { KEYS_ELSEWHERE, keysPlace } from '@/xmpp/client/keysElsewhere'

/**
 * Opens a cabin in place of the one before, and begins to enter its voice. The cabin counts as open only when all of
 * it stands: whatever goes wrong before leaves nothing behind. Rejects with a text for the user.
 */
export async function openCabin(jid: string, name?: string, pin?: string): Promise<void> {
  const { local, check } = deviceSession('Аккаунт сменился – каюта не открыта')
  if (!local) throw new Error('Нет аккаунта')
  const room = bareJid(jid)
  if (!isCabinRoom(room)) throw new Error('Это не каюта')
  if (keysPlace().elsewhere) throw new Error(KEYS_ELSEWHERE) // nobody would hear him, nor the tab in which he talks
  const before = cabinStay()
  if (before && (before.room !== room || before.closing)) {
    await closeCabin(room)
    check()
  }
  if (cabinStay()?.room === room) return

  const isWanted = openings.begin()
  const checkStill = () => {
    check()
    if (!isWanted()) throw new Error('Вход в каюту отменён')
  }
  resetCabinModeration() // of a cabin whose opening this one replaces
  try {
    await joinMusicRoomMuc(room, pin)
    checkStill()
    await watchCabinModeration(room)
    checkStill()
    // Entering one that was removed a moment ago made it anew, and it is gone again.
    if (!roomInfo(room).joined) throw new CabinEntryError(room)
  } catch (error) {
    if (isWanted()) resetCabinModeration()
    throw error
  }
  const stay = newStay(room, name, pin)
  setCabinStay(stay)
  enter(stay)
  void lengthenHistory(room)
}

function newStay(room: string, name?: string, pin?: string): CabinStay {
  const { account, sameAccount } = captureSession()
  const stay = {
    room,
    name: name || roomInfo(room).name,
    account,
    sameAccount,
    ...(pin && { pin }),
    voice: 'off' as const,
    wantsVoice: false,
    wishEnds: 0,
    listenOnly: false,
    failedEntries: 0,
    deafened: false,
    micHeld: false,
    rosterReady: isListedIn(room),
    goodbyes: [],
    allowed: new Map<string, boolean>(),
    error: null,
    notice: null,
    uploads: [],
    cleanUps: [],
  }
  return Object.assign(stay, { music: cabinMusic(stay, room) })
}

function enter(stay: CabinStay): void {
  const { room } = stay
  const { callVolume, cabinListenOnly } = useSettings.getState()
  roomCallManager.setMicrophoneGate((where) => where !== room || mayUseMicrophone(room, nickOf(room)))
  keepModeratorMute(stay)
  cabinVoiceMixer.setMasterVolume(callVolume / 100)
  followCabin(stay, forgetSession)
  log.info('music', 'room open', { room })
  changed()
  stay.music.followPeople()
  if (roomCallManager.busyElsewhere(room)) log.info('music', 'voice not auto-joined: another call is active', { room })
  else void enterCabinVoice({ listenOnly: cabinListenOnly })
}
