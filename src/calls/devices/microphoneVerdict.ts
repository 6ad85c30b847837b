export interface MicrophoneTrack {
  readyState: MediaStreamTrackState
  deviceId: string
  groupId: string
}

interface MicrophoneProbe {
  /** The open one. */
  track: MicrophoneTrack | null
  /** That the user chose in the settings. */
  chosenId: string
  inputs: readonly Pick<MediaDeviceInfo, 'deviceId' | 'groupId'>[]
}

type MicrophoneVerdict = 'ended' | 'chosen-back' | 'default-changed'

const sameGroup = (a: { groupId: string }, b: { groupId: string }) => Boolean(a.groupId) && a.groupId === b.groupId

/** Whether the open microphone must be opened anew after devices came or went; null: all is well. */
export function microphoneChangeVerdict({ track, chosenId, inputs }: MicrophoneProbe): MicrophoneVerdict | null {
  if (!track || inputs.every(({ deviceId }) => !deviceId)) return null
  if (track.readyState === 'ended') return 'ended'

  const chosen = chosenId !== 'default' && inputs.find(({ deviceId }) => deviceId && deviceId === chosenId)
  if (chosen) return chosen.deviceId === track.deviceId || sameGroup(chosen, track) ? null : 'chosen-back'
  const usual = inputs.find(({ deviceId }) => deviceId === 'default')
  const moved = usual && usual.groupId && track.groupId && usual.groupId !== track.groupId
  return moved ? 'default-changed' : null
}
