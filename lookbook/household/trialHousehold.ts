/*
 * Runs the rooms in the browser without a server: it connects its own functions to the ports that
 * the interface calls and plays two neighbours. A timer calls run four times a second, which
 * renews the neighbours, the participants, the sound and the pictures. Devices that were opened
 * lie in held, and the feeds are built from there. The function returned by startTrial must be
 * called to stop the timer and free the ports.
 */
import { hostMedia } from '@/core/host/hostMedia'
import type { HostResult } from '@/core/host/hostResult'
import { isPasswordValid, saltedPasswordHash } from '@/domvara/channels/channelPassword'
import { domvaraInviteText } from '@/domvara/channels/invitations'
import { leaveChannel } from '@/domvara/people/leaveChannel'
import { refreshParticipants } from '@/domvara/people/participants'
import { syncAudioElement } from '@/domvara/player/runPlayer'
import {
  copyShuttleText,
  joinChannel,
  openDomvaraClient,
  openMicrophone,
  openProposal,
  saveShuttle,
  shareShuttleScreen,
  startCamera,
} from '@/domvara/ports'
import { type Capture, held } from '@/domvara/state/heldBeside'
import { setShuttleMediaState, type VideoFeed } from '@/domvara/state/mediaState'
import { registers } from '@/domvara/state/registers'
import { getShuttleState, INITIAL_SHUTTLE_STATE, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'
import { refreshMediaDevices } from '@/domvara/voice/mediaDevices'
import { madeUpPicture } from './pictures'

/* A test bench: nothing is sent or kept, and nobody else is there. */

const NEIGHBOURS = ['Боря', 'Вера']
/**
 * Lives outside the trial, so a choice made before the start is picked up by it.
 */
let storageWorks = true

/**
 * A running household learns of the change at once; a sleeping one is left alone.
 */
export function setStorage(works: boolean): void {
  storageWorks = works
  if (getShuttleState().active) setShuttleState({ persisted: works })
}

/**
 * Entering the present channel again does nothing. The password is checked before leaveChannel, so
 * a wrong one leaves the person where they were. No password is asked when there is no record or
 * it is not valid now.
 */
async function enter(channelId: string, password = ''): Promise<ShuttleResult> {
  if (getShuttleState().channelId === channelId) return DONE
  const record = registers.passwords.value.get(channelId)
  const asks = record && isPasswordValid(record, Date.now())
  if (asks && (await saltedPasswordHash(record.salt, password)) !== record.hash) return refused('Пароль не подошёл.')
  leaveChannel()
  setShuttleState({ channelId })
  // Fills the room at once instead of at the next tick.
  run()
  return DONE
}

/** Keeps what the device opened; whoever left meanwhile gets it closed at once. */
async function hold(
  place: 'microphone' | 'camera' | 'screen',
  opening: Promise<HostResult<Capture>>,
): Promise<ShuttleResult> {
  // Remembered before the wait. If permission is granted after a move from 'general' to 'music',
  // the ids differ and the new capture is stopped instead of kept.
  const { channelId } = getShuttleState()
  const opened = await opening
  if (!opened.ok) return refused(opened.message ?? 'Устройство не открылось.')
  if (getShuttleState().channelId !== channelId) {
    opened.value.stop()
    return DONE
  }
  // The earlier capture of the same place is stopped before its reference is replaced, or nothing
  // would be left to stop it by.
  held[place]?.stop()
  held[place] = opened.value
  void refreshMediaDevices()
  return DONE
}

/**
 * Turns a thrown error into a refused result, so hold can treat the screen like the other devices.
 */
async function fromBrowser(): Promise<HostResult<Capture>> {
  try {
    const stream = await navigator.mediaDevices.getDisplayMedia({ video: true })
    return { ok: true, value: { stream, stop: () => stream.getTracks().forEach((track) => track.stop()) } }
  } catch {
    return { ok: false, reason: 'permission-denied', message: 'Показ экрана не разрешён.' }
  }
}

const shown = madeUpPicture('Экран Веры', 640, 480, 200)
let fed = ''

/** All pictures of the channel. The list stays the same while they do. */
function feedStage(): void {
  // My own pictures count as watched; a neighbour's needs its peerId in watching. A device that is
  // not open gives an empty list, which the spread drops.
  const { selfId, watching, channelId } = getShuttleState()
  const feed = (peerId: string, source: VideoFeed['source'], stream?: MediaStream): VideoFeed[] => {
    const local = peerId === selfId
    const watched = local || watching.includes(peerId)
    return stream
      ? [{ key: `${peerId}:${source}`, peerId, source, stream, local, watching: watched, hasAudio: !local }]
      : []
  }
  const feeds = [
    ...feed(selfId, 'camera', held.camera?.stream),
    ...feed(selfId, 'screen', held.screen?.stream),
    ...feed('Вера', 'screen', shown),
  ]
  // The list is built anew at each tick, so it is compared as text and stored only after a change.
  // The stream id is part of it, since a reopened camera keeps its key but has another stream.
  const now = JSON.stringify([channelId, feeds.map(({ key, stream, watching: on }) => [key, stream.id, on])])
  if (now !== fed) setShuttleMediaState({ connected: channelId !== null, feeds: channelId === null ? [] : feeds })
  fed = now
}

/**
 * Rewriting the neighbours renews their lastSeen. Outside a channel they are not added, but
 * feedStage still runs, to clear the pictures.
 */
function run(): void {
  if (getShuttleState().channelId !== null) {
    for (const name of NEIGHBOURS)
      held.remoteParticipants.set(name, {
        peerId: name,
        deviceId: `d-${name}`,
        name,
        self: false,
        onAir: false,
        screen: name === 'Вера',
        deafened: false,
        lastSeen: Date.now(),
      })
    refreshParticipants()
    syncAudioElement()
  }
  feedStage()
}

/** Wakes the rooms with two neighbours in each. The answer puts them to sleep. */
export function startTrial(): () => void {
  setShuttleState({
    ...INITIAL_SHUTTLE_STATE,
    active: true,
    deviceId: 'mine',
    transport: true,
    persisted: storageWorks,
  })
  setShuttleMediaState({ speaking: [], peers: new Map(), watchers: new Map() })
  // Each connect gives back a function that is called at the end to undo it.
  const unplug = [
    joinChannel.connect(enter),
    saveShuttle.connect(() => Promise.resolve(storageWorks)),
    openMicrophone.connect(() => hold('microphone', hostMedia.microphone())),
    startCamera.connect(async (facingMode) => {
      const opened = await hold('camera', hostMedia.camera({ facingMode }))
      // Read from held, not from the result: when a second opening is refused, the first camera is
      // still there and the flag stays true.
      setShuttleState({ cameraOn: held.camera !== null })
      return opened
    }),
    shareShuttleScreen.connect(async () => {
      const opened = await hold('screen', fromBrowser())
      setShuttleState({ screenOn: held.screen !== null })
      return opened
    }),
    copyShuttleText.connect(async (text) => {
      const { link, domvaraName } = getShuttleState()
      // Without a given text, the invitation is copied.
      await navigator.clipboard.writeText(text ?? domvaraInviteText(link.server, domvaraName))
      return DONE
    }),
    openDomvaraClient.connect(() => Promise.resolve(DONE)),
    openProposal.connect(() => Promise.resolve(DONE)),
  ]
  const timer = setInterval(run, 250)
  // The timer stops first, so no later tick can bring the neighbours back after leaving.
  return () => {
    clearInterval(timer)
    leaveChannel()
    for (const pull of unplug) pull()
  }
}
