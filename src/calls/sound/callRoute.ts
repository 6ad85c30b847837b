/** Whose sound it is: the one-to-one call's, or the voice of a cabin or group. */
export type CallAudioUser = 'call' | 'room'

/** Leads the device's sound to where people expect a call. */
export function startCallAudio(
  _video: boolean,
  _user: CallAudioUser = 'call',
  _options: { microphone?: boolean } = {},
): Promise<void> {
  return Promise.resolve()
}

export function stopCallAudio(_user: CallAudioUser = 'call'): Promise<void> {
  return Promise.resolve()
}

/** Where a call sounds: Bluetooth headphones, wired ones, the ear piece or the speaker. */
export type CallRoute = 'bt' | 'wired' | 'ear' | 'speaker'

export const getCallRoute = (): CallRoute => 'speaker'
