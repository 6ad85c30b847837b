import { DanceAnalyser } from '@/dancer/ear/danceAnalyser'
import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { cabinDanceSound, type DanceSound } from '@/dancer/ear/danceSound'

const danceAnalyser = new DanceAnalyser()
let danceReaderHolders = 0

export interface DanceReader {
  /** Null while there is no sound to hear. */
  read(queue: boolean): DanceAudioFrame | null
  disconnect(): void
}

/** Each view that dances has one; all share an analyser, which ends with the last of them. */
export function createDanceReader(soundNow: (queue: boolean) => DanceSound | null = cabinDanceSound): DanceReader {
  let holds = false
  const disconnect = () => {
    if (!holds) return
    holds = false
    if (--danceReaderHolders === 0) danceAnalyser.disconnect()
  }
  return {
    read(queue) {
      const sound = soundNow(queue)
      if (!sound) {
        disconnect()
        return null
      }
      if (!holds) {
        holds = true
        danceReaderHolders++
      }
      return danceAnalyser.read(sound)
    },
    disconnect,
  }
}
