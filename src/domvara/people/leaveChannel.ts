import { announceLobby } from '@/domvara/ports'
import { hostNow, isDj, scheduleClockSync, trackDuration } from '@/domvara/player/hostClock'
import { releaseDjPlayback } from '@/domvara/player/playbackRecord'
import { commitPlayback } from '@/domvara/player/runPlayer'
import { held } from '@/domvara/state/heldBeside'
import { setShuttleMediaState } from '@/domvara/state/mediaState'
import { getShuttleState, INITIAL_PLAYBACK, setShuttleState } from '@/domvara/state/shuttleState'
import { stopCamera, stopShuttleScreen } from '@/domvara/voice/captures'
import { stopMicrophone } from '@/domvara/voice/transmission'

function resetRoomExtras(): void {
  held.quizPresses = []
  setShuttleState({ reactions: [], votes: new Map(), sleep: null, quiz: null, lyrics: new Map(), pointers: [] })
}

/** Nothing of the channel stays but the files. */
export function leaveChannel(): void {
  const { channelId, playback } = getShuttleState()
  if (channelId === null) return
  if (isDj()) commitPlayback(releaseDjPlayback(playback, trackDuration(playback.trackId), hostNow()))
  stopMicrophone()
  stopShuttleScreen()
  stopCamera()
  held.audio?.pause()
  held.remoteParticipants.clear()
  resetRoomExtras()
  setShuttleState({
    channelId: null,
    participants: [],
    playback: INITIAL_PLAYBACK,
    queue: [],
    clock: null,
    proposals: [],
    djLost: false,
    watching: [],
    screenVolume: new Map(),
    chat: [],
  })
  held.lastDj = null // whoever comes back compares the clocks anew
  scheduleClockSync()
  setShuttleMediaState({ watchers: new Map() })
  announceLobby()
}
