import { decisionsRestored } from '@/core/decisionCopy'
import { loadPart } from '@/core/partMissing'
import type * as wiring from '@/shell/wiring'

type Features = typeof wiring

let features: Promise<Features> | undefined

async function startFeatures(): Promise<Features> {
  const started = await loadPart(import('@/shell/wiring'))
  await decisionsRestored() // what came along has decisions of its own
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

export const loadMainWindow = () => loadPart(import('@/shell/main/MainWindow'))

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
