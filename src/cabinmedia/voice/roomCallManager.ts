import { openCabin } from '@/cabinmedia/ports'
import { flipCamera, isCameraOn, selectCabinCamera, setCamera } from '@/cabinmedia/camera/roomCamera'
import { resendPresence } from '@/cabinmedia/voice/resendPresence'
import { keepMicrophoneGate } from '@/cabinmedia/microphone/microphoneGate'
import { selectCabinMicrophone, setMicOn } from '@/cabinmedia/microphone/switchMicrophone'
import {
  clearComputerSound,
  computerSoundActive,
  computerSoundGuard,
  setComputerSound,
} from '@/cabinmedia/microphone/computerSound'
import { cabinMicrophoneStatus } from '@/cabinmedia/microphone/microphoneRouting'
import type { VoiceGateLevel } from '@/cabinmedia/microphone/gateRule'
import { leftOnDrop } from '@/cabinmedia/voice/connectionLoss'
import { currentStay, enteredStay } from '@/cabinmedia/voice/currentStay'
import { announceInChat, joinVoice } from '@/cabinmedia/voice/joinVoice'
import { leaveForPersonalCall, leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import type { JoinOptions } from '@/cabinmedia/voice/stay'
import { speakingLevels } from '@/cabinmedia/voice/speakingLevels'
import { handleIq } from '@/cabinmedia/voice/takeCallIq'
import { onRoomCall, roomCallSnapshot } from '@/cabinmedia/voice/voiceEvents'
import { cabinVoiceLink, debugDump } from '@/cabinmedia/voice/voiceStatus'
import { peekMediaDiagnostics, sampleCabinDiagnostics } from '@/cabinmedia/voice/voiceSamples'
import { callController } from '@/calls/lifecycle/callController'
import { isLiveCall } from '@/calls/lifecycle/callSession'
import { bareJid } from '@/core/jid'

/** The voice of one room, a cabin's or a group's: up to ten people, each connected to each. */
export const roomCallManager = {
  /** Settles once the user is in voice, or when something else came first. Rejects with a text for him. */
  join: (room: string, options?: JoinOptions): Promise<void> => joinVoice(room, options),
  /** Settles when the others were told, after a second at the latest. */
  leave: leaveVoice,
  toggle: (room: string, options?: JoinOptions): Promise<void> =>
    enteredStay()?.room === bareJid(room) ? leaveVoice() : joinVoice(room, options),
  /** For another voice; the cabin of this one closes. */
  leaveForPersonalCall,
  /** The account ends, or the user signs out. */
  leaveWithCabin: (): Promise<unknown> => Promise.all([leaveVoice(), openCabin.close()]),

  on: onRoomCall,
  snapshot: roomCallSnapshot,
  get currentRoom(): string | null {
    return enteredStay()?.room ?? null
  },
  get joiningRoom(): string | null {
    const stay = currentStay()
    return stay?.joining ? stay.room : null
  },
  /** Whether the voice is taken by another room or a personal call. */
  busyElsewhere(room: string): boolean {
    const stay = currentStay()
    if (stay) return stay.joining || stay.room !== bareJid(room)
    return isLiveCall(callController.current)
  },
  /** The last voice ended of a lost server connection. */
  get leftOnDrop(): boolean {
    return leftOnDrop()
  },
  /** The connection to the server is lost, the voice held. */
  get reconnecting(): boolean {
    return enteredStay()?.offline ?? false
  },
  isReconnecting(room: string): boolean {
    const stay = enteredStay()
    return stay?.room === bareJid(room) && stay.reconnectDeadline !== undefined
  },

  get isMicOn(): boolean {
    return currentStay()?.micOn ?? false
  },
  /** On, or on once the device is open. */
  get wantsMic(): boolean {
    const stay = currentStay()
    return stay !== null && (stay.micOn || stay.microphone.opening !== null)
  },
  setMicOn,
  /** Null: everybody may speak. Switches the microphone off where the new gate refuses. */
  setMicrophoneGate(gate: ((room: string) => boolean) | null): void {
    keepMicrophoneGate(gate)
    const room = currentStay()?.room
    if (room && gate?.(room) === false) setMicOn(false)
  },

  /** Settles once the chosen device is in use, or waits for the microphone. Rejects with a text for the user. */
  selectCabinMicrophone,
  cabinMicrophoneStatus,
  /** How loud the user is at the gate, while it works. */
  cabinVoiceLevel: (): VoiceGateLevel | null => currentStay()?.microphone.cabin?.voiceLevel ?? null,
  /** For measuring the user's own voice. */
  localVoiceMeterStream: (): MediaStream | null =>
    currentStay()?.microphone.cabin?.processedStream ?? currentStay()?.localStream ?? null,
  localMediaStream: (): MediaStream | null => currentStay()?.localStream ?? null,

  computerSoundGuard,
  setComputerSound,
  clearComputerSound,
  computerSoundActive,

  resendPresence,

  isCameraOn,
  setCamera,
  selectCabinCamera,
  flipCamera,

  announceInChat,
  handleIq,
  cabinVoiceLink,
  speakingLevels,
  sampleCabinDiagnostics,
  peekMediaDiagnostics,
  debugDump,
}

export type RoomCallManager = typeof roomCallManager
