import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { onMujiPresence } from '@/cabinmedia/presence/readRoomVoice'
import type { RoomCallEvent } from '@/cabinmedia/voice/roomCallSnapshot'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { cabinModerationState, onCabinModerationChange } from '@/cabins/moderation/moderationState'
import { refreshCabinModeration } from '@/cabins/moderation/watchModeration'
import { onTresicStatus } from '@/cabins/tresicStatus'
import { onAnnounced } from '@/core/appBus'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { findContact } from '@/core/session/contactList'
import { contactOf } from '@/core/session/contactOf'
import type { SessionState } from '@/core/session/sessionState'
import { useSession } from '@/core/session/sessionStore'
import { setFields } from '@/core/setFields'
import { useSettings } from '@/core/settings/settingsStore'
import { musicPlayer } from '@/music/player/musicPlayer'
import { applyMusicVolume } from '@/music/player/musicVolume'
import { forgetLastSeen, keepLastSeen, noteGoodbyes } from '@/music/session/absentPeople'
import { isListedIn, nickOf } from '@/music/session/cabinPeople'
import { type CabinStay, changed, isCabinOpen, musicsOf } from '@/music/session/cabinSession'
import { rejoinRoom } from '@/music/session/rejoinCabin'
import { applyVoiceGate, feedMixer, observeMic, silenceVoices } from '@/music/voice/feedMixer'
import { endVoice, goInOnceAllowed, resumeVoice, retryVoice } from '@/music/voice/joinVoice'
import {
  followModerator,
  giveMicBack,
  keepDeafSilence,
  keepMicClosed,
  syncCabinPresence,
} from '@/music/voice/microphoneRules'
import { distrustRoster, feedCues, setPageAsleep, stopCues } from '@/music/voice/presenceCues'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { mucLost, mucSelfGone } from '@/xmpp/rooms/roomState'

const SCHEDULE_MS = 1000

/** Everything that an open cabin listens to. */
export function followCabin(stay: CabinStay, forget: () => void): void {
  const timer = setInterval(() => stay.music.applySchedule(), SCHEDULE_MS)
  stay.cleanUps.push(
    () => clearInterval(timer),
    followPageCache(stay),
    onAnnounced('tremzor-room-recipients', ({ room, recipients }) => {
      if (roomsOf(stay).has(room)) followPeople(stay)
      if (room === stay.room && recipients.length > 0) goInOnceAllowed(stay) // nobody was put out or refused
    }),
    onCabinModerationChange(() => followModeration(stay)),
    onMujiPresence((room, _nick, { self, unavailable }) => {
      if (room !== stay.room || !self) return
      if (unavailable) distrustRoster()
      else stay.rosterReady = true
      feedCues()
    }),
    mucLost.subscribe((room) => {
      if (room === stay.room || room === stay.music.room) void returnOverSameLine(stay)
    }),
    roomCallManager.on((event) => followVoice(stay, event)),
    cabinVoiceMixer.on(changed),
    musicPlayer.on(changed),
    onTresicStatus(() => {
      feedMixer(stay)
      changed()
    }),
    useSession.subscribe((now, before) => followSession(stay, now, before, forget)),
    useSettings.subscribe((now, before) => {
      if (now.callVolume !== before.callVolume) cabinVoiceMixer.setMasterVolume(now.callVolume / 100)
      if (now.musicVolume !== before.musicVolume) applyMusicVolume() // and the mixer tells
      else if (now.cabinPtt !== before.cabinPtt) changed()
    }),
  )
  cabinVoiceMixer.bindSpeakingLevels(roomCallManager.speakingLevels)
  applyVoiceGate(stay)
  applyMusicVolume()
}

/** The browser may keep the page asleep and bring it back later, when the room has long changed. */
function followPageCache(stay: CabinStay): () => void {
  const place = () => [getLocalJid(), nickOf(stay.room)].join(' ')
  let trusted: string | undefined
  const onHide = ({ persisted }: PageTransitionEvent) => {
    trusted = persisted && stay.rosterReady ? place() : undefined
    setPageAsleep(true)
    keepDeafSilence(stay)
    distrustRoster()
  }
  const onShow = ({ persisted }: PageTransitionEvent) => {
    if (!persisted) return
    setPageAsleep(false)
    const isOnline = useSession.getState().conn === 'online'
    stay.rosterReady = trusted === place() && isListedIn(stay.room) && isOnline
    trusted = undefined
    stopCues()
    feedCues()
  }
  addEventListener('pagehide', onHide)
  addEventListener('pageshow', onShow)
  return () => {
    removeEventListener('pagehide', onHide)
    removeEventListener('pageshow', onShow)
    setPageAsleep(false)
  }
}

const roomsOf = (stay: CabinStay) => new Set([stay.room, ...musicsOf(stay).map(({ room }) => room)])

function followPeople(stay: CabinStay): void {
  feedCues()
  for (const music of musicsOf(stay)) music.followPeople()
  resumeVoice(stay)
  changed()
}

function followModeration(stay: CabinStay): void {
  if (cabinModerationState().room !== stay.room) return
  followModerator(stay)
  applyVoiceGate(stay)
  changed()
}

function followVoice(stay: CabinStay, event: RoomCallEvent): void {
  if (event?.type === 'retired') {
    if (event.room === stay.room) endVoice(stay)
    return
  }
  if (roomCallManager.snapshot()?.room === stay.room) {
    feedMixer(stay)
    observeMic(roomCallManager.localVoiceMeterStream())
    // An attempt of our own tells itself when it is done.
    if (stay.voice === 'off' && !stay.entry && !stay.closing) {
      setFields(stay, { voice: 'on', wantsVoice: true })
      keepMicClosed(stay)
    }
  } else if (stay.voice === 'on') {
    if (roomCallManager.leftOnDrop) stay.wantsVoice = false
    stay.voice = 'off'
    silenceVoices()
    stopCues()
  }
  giveMicBack(stay)
  feedCues()
  syncCabinPresence(stay)
  changed()
}

function followSession(stay: CabinStay, now: SessionState, before: SessionState, forget: () => void): void {
  if (bareJid(now.jid) !== stay.account) return forget()
  if (now.conn !== 'online' && before.conn === 'online') {
    keepLastSeen(stay, findContact(before.contacts, stay.room))
    applyVoiceGate(stay)
    distrustRoster()
    stay.music.lineLost()
    changed()
  } else if (now.conn === 'online')
    noteGoodbyes(stay, findContact(now.contacts, stay.room), findContact(before.contacts, stay.room))
  const isChanged = (room: string) => findContact(now.contacts, room) !== findContact(before.contacts, room)
  if ([...roomsOf(stay)].some(isChanged)) followPeople(stay)
  if (now.conn === 'online' && before.conn !== 'online') void returnToCabin(stay)
}

/** The server connection is back: the room may have forgotten the user, and the music went on without him. */
async function returnToCabin(stay: CabinStay): Promise<void> {
  const { sameConnection } = captureSession()
  try {
    await rejoinRoom(stay.room).finally(() => void lookAnew(stay, sameConnection))
    if (!isCabinOpen(stay)) return
    await stay.music.lineBack()
    retryVoice(stay)
  } catch (error) {
    log.warn('music', 'rejoin after reconnect failed', error)
  }
}

/** The room has named its people, or refused: once the moderation has answered too, what was known before is old. */
async function lookAnew(stay: CabinStay, sameConnection: SameConnection): Promise<void> {
  await refreshCabinModeration()
  // Who asks before the room knows him is refused.
  if (cabinModerationState().status === 'unavailable') await refreshCabinModeration()
  if (!isCabinOpen(stay) || !sameConnection()) return
  forgetLastSeen(stay)
  applyVoiceGate(stay)
  changed()
}

/**
 * The room has lost the user, but he still has his server connection. Whoever has no voice there, which tells it
 * itself, is out for good.
 */
async function returnOverSameLine(stay: CabinStay): Promise<void> {
  const { sameConnection } = captureSession()
  const hadVoice = stay.voice !== 'off'
  await returnToCabin(stay)
  const isOut = isCabinOpen(stay) && sameConnection() && !contactOf(stay.room)?.mucJoined
  if (isOut && !hadVoice) mucSelfGone.tell(stay.room, false)
}
