/* What sounds are made with, for tones. The first load holds it: a press wakes it long before the first call. */

let context: AudioContext | undefined

/** Only while it runs: a tone must not wait and then come late. */
export function setToneAudioContext(next: AudioContext | undefined): void {
  context = next?.state === 'running' ? next : undefined
}

export const toneContext = (): AudioContext | undefined => (context?.state === 'running' ? context : undefined)
