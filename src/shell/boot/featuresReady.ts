import { log } from '@/core/log/logger'
import type * as wiring from '@/shell/wiring'

/** What the user reads when a part of the program didn't come. */
export const PARTLY_LOADED = 'Программа загрузилась не вся. Проверьте связь и перезапустите её.'

type Features = typeof wiring

let features: Promise<Features> | undefined

/** Passes on what an `import()` brings. When that fails, the error has words for the user. */
export async function loaded<T>(part: Promise<T>): Promise<T> {
  try {
    return await part
  } catch (cause) {
    log.error('app', 'a part of the program did not load', cause)
    throw new Error(PARTLY_LOADED, { cause })
  }
}

async function startFeatures(): Promise<Features> {
  const started = await loaded(import('@/shell/wiring'))
  started.connectPorts()
  started.followSession()
  return started
}

/**
 * Brings what nobody needs before he signs in, once. Only its answer can connect: what the server sent before all
 * ports are plugged would meet neutral answers, and vanish. Rejects with what the user may read; then the next call
 * tries again, though browsers may remember a file that failed until the page loads anew.
 */
export function featuresReady(): Promise<Features> {
  features ??= startFeatures().catch((error: unknown) => {
    features = undefined
    throw error
  })
  return features
}

/** The same for whoever only has something to do when they were asked for. */
export const featuresIfAny = (): Promise<Features> | undefined => features

export const loadMainWindow = () => loaded(import('@/shell/main/MainWindow'))

const REST_AFTER_MS = 500

/** The rest of the program comes while the user types his password. The answer takes that back. */
export function loadRestSoon(): () => void {
  const load = async () => {
    await document.fonts.ready // what the form needs comes first
    await Promise.all([featuresReady(), loadMainWindow()])
  }
  const timer = setTimeout(() => void load().catch(() => {}), REST_AFTER_MS) // a failure shows once it is needed
  return () => clearTimeout(timer)
}
