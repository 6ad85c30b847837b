/* JSON that somebody else wrote, or an earlier run: anything may be in it. */

/** What the text says; undefined when it is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Anything that is no record reads as an empty one, whose fields then all fail their checks. */
export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})
