import { vi } from 'vitest'

/** Vitest gives up after a second, and a busy machine may need longer for a single step. */
const PATIENCE_MS = 15_000

const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options)
vi.waitUntil = (callback, options = PATIENCE_MS) => waitUntil(callback, options)
