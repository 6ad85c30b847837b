/** For codecs, extensions and addresses of a peer that no description may hold. */
export const refuseParameters = (): never => {
  throw new Error('Некорректные параметры медиапотока')
}

/** A peer's values come out of JSON and may hold what XML can't: a line break would add lines of its own. */
const CONTROL_CHARACTER = /[\p{Cc}\u2028\u2029]/u
const LONGEST = 2048

export function isExtmapId(id: string): boolean {
  const value = /^\d{1,4}$/.test(id) ? Number(id) : 0
  return (value >= 1 && value <= 256) || (value >= 4096 && value <= 4351)
}

export const isExtmapAttributeText = (text: string): boolean => text.length <= LONGEST && !CONTROL_CHARACTER.test(text)

export const isSdpToken = (text: string): boolean => text !== '' && !/\s/.test(text) && isExtmapAttributeText(text)

/** Passes a line that was put together from a peer's values. */
export const checkedLine = (line: string): string => (CONTROL_CHARACTER.test(line) ? refuseParameters() : line)
