/** One object of the browser's list. */
export type Stat = Record<string, unknown>

/** Fields that may be missing or odd count as absent. */
export const numberIn = (stat: Stat | undefined, name: string): number | undefined => {
  const value = stat?.[name]
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}
export const textIn = (stat: Stat | undefined, name: string): string | undefined => {
  const value = stat?.[name]
  return typeof value === 'string' && value ? value : undefined
}

export const kindOf = (stat: Stat): string | undefined => textIn(stat, 'kind') ?? textIn(stat, 'mediaType')

export const ofType = (stats: readonly Stat[], type: string): Stat[] => stats.filter((stat) => stat.type === type)

export const byId = (stats: readonly Stat[], id: string | undefined): Stat | undefined =>
  id === undefined ? undefined : stats.find((stat) => stat.id === id)

export const inMs = (seconds: number | undefined): number | undefined =>
  seconds === undefined ? undefined : seconds * 1000

/** Drops what is undefined, so that an absent field is really absent. */
export const present = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T

const asked = new WeakMap<RTCPeerConnection, Promise<Stat[]>>()

/** Several watch one connection: whoever asks while an answer is under way shares it. */
export function connectionStats(connection: RTCPeerConnection): Promise<Stat[]> {
  const running = asked.get(connection)
  if (running) return running
  const answer = connection
    .getStats()
    .then((report) => [...(report as unknown as Map<string, Stat>).values()])
    .finally(() => asked.delete(connection))
  asked.set(connection, answer)
  return answer
}

const loudest = (stats: Stat[]): number | null => {
  const levels = stats.flatMap((stat) => (kindOf(stat) === 'audio' ? (numberIn(stat, 'audioLevel') ?? []) : []))
  return levels.length > 0 ? Math.max(...levels) : null
}

/** From 0 to 1; null when the browser tells none. */
export const inboundAudioLevel = (stats: readonly Stat[]): number | null => loudest(ofType(stats, 'inbound-rtp'))
/** The same of the own microphone. */
export const localAudioLevel = (stats: readonly Stat[]): number | null => loudest(ofType(stats, 'media-source'))
