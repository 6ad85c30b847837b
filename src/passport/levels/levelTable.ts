/** The experience at which each of the 25 levels begins. */
const LEVEL_XP = [
  0, 12, 36, 72, 120, 180, 252, 336, 432, 540, 660, 792, 936, 1092, 1260, 1440, 1650, 1890, 2160, 2460, 2820, 3240,
  3780, 4500, 5400,
] as const

interface LevelProgress {
  level: number
  /** Where the level began, and where the next one does; null at the top. */
  from: number
  next: number | null
  remaining: number
}

export function levelProgress(experience: number): LevelProgress {
  const xp = Number.isSafeInteger(experience) && experience >= 0 ? experience : 0
  const index = LEVEL_XP.findLastIndex((least) => least <= xp)
  const next = LEVEL_XP[index + 1] ?? null
  return { level: index + 1, from: LEVEL_XP[index]!, next, remaining: next === null ? 0 : next - xp }
}

/** "1" to "25". */
export const parseLevel = (text: unknown): number | undefined =>
  typeof text === 'string' && /^(?:[1-9]|1\d|2[0-5])$/.test(text) ? Number(text) : undefined

/** What the server counts for the user. */
export interface EvolutionSnapshot {
  /** In Moscow. */
  day: string
  xp: number
  level: number
  /** Whether today's visit, and today's talking, has counted. */
  login: boolean
  chat: boolean
}

function isIsoDate(text: unknown): text is string {
  if (typeof text !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(text)) return false
  const date = new Date(`${text}T00:00:00Z`)
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(text)
}

export function parseEvolutionSelf({ day, xp, level, login, chat }: Record<string, unknown>): EvolutionSnapshot | null {
  const isFlag = (value: unknown) => value === '0' || value === '1'
  const known = parseLevel(level)
  if (!isIsoDate(day) || typeof xp !== 'string' || !/^(?:0|[1-9]\d*)$/.test(xp) || !known) return null
  if (!isFlag(login) || !isFlag(chat) || !Number.isSafeInteger(Number(xp))) return null
  return levelProgress(Number(xp)).level === known
    ? { day, xp: Number(xp), level: known, login: login === '1', chat: chat === '1' }
    : null
}

/** The server's day begins at midnight in Moscow. */
export const evolutionToday = (now = Date.now()): string => new Date(now + 180 * 60_000).toISOString().slice(0, 10)
