import { CABIN_VOICE_LIMIT } from '@/core/jid'

/** Whether the user still finds a place beside these. */
export function hasCabinVoiceRoom(
  callNicks: readonly string[],
  preparingNicks: readonly string[],
  myNick: string,
): boolean {
  const others = new Set([...callNicks, ...preparingNicks])
  others.delete('')
  others.delete(myNick)
  return others.size < CABIN_VOICE_LIMIT
}

/** Whether a program with that many connections may open one more. */
export const mayAddVoicePeer = (count: number): boolean =>
  Number.isInteger(count) && count >= 0 && count < CABIN_VOICE_LIMIT - 1
