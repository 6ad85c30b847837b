import type { VoiceLinkState, VoicePair } from '@/cabinmedia/presence/voicePairs'

/** A link of a member through which no voice passes at the moment. */
export interface VoiceStar {
  /** Names both ends. */
  pair: string
  peer: string
  state: VoiceLinkState
  /** The same at both ends, so that one sees who doesn't hear whom. */
  color: string
}

const LINK_TEXTS: Record<VoiceLinkState, string> = {
  connecting: 'Подключение к',
  reconnecting: 'Восстановление связи с',
  failed: 'Голосовая связь не установлена с',
}

export const voiceLinkStateText = ({ state, peer }: Pick<VoiceStar, 'state' | 'peer'>): string =>
  `${LINK_TEXTS[state]} ${peer}`

function pairColor(pair: string): string {
  let hash = 2166136261
  for (let at = 0; at < pair.length; at++) hash = Math.imul(hash ^ pair.charCodeAt(at), 16777619)
  const hue = ((hash >>> 0) * 360) / 2 ** 32
  return `hsl(${hue.toFixed(5)} 90% 73%)`
}

export const voicePairStars = (pairs: readonly VoicePair[], nick: string): VoiceStar[] =>
  pairs.flatMap(({ nicks, state }) => {
    if (!nicks.includes(nick)) return []
    const pair = JSON.stringify(nicks.toSorted())
    return [{ pair, peer: nicks[0] === nick ? nicks[1] : nicks[0], state, color: pairColor(pair) }]
  })
