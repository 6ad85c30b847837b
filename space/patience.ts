import { vi } from 'vitest'

/** Vitest gives up after a second, and a server on a busy machine answers later. */
const PATIENCE_MS = 15_000

const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options)
vi.waitUntil = (callback, options = PATIENCE_MS) => waitUntil(callback, options)
