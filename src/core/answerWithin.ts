/** What a shell or a device answers; the fallback when it fails or stays silent. */
export async function answerWithin<T>(ms: number, ask: () => T | Promise<T>, fallback: T): Promise<T> {
  let limit: ReturnType<typeof setTimeout> | undefined
  try {
    return await Promise.race([
      ask(),
      new Promise<T>((resolve) => {
        limit = setTimeout(() => resolve(fallback), ms)
      }),
    ])
  } catch {
    return fallback
  } finally {
    clearTimeout(limit)
  }
}
