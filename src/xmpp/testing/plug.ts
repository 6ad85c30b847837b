import { onTestFinished } from 'vitest'
import type { Port } from '@/core/ports'

/** Connects a port until the test ends. */
export function plug<A extends unknown[], R>(port: Port<A, R>, real: NoInfer<(...args: A) => R>): void {
  onTestFinished(port.connect(real))
}
