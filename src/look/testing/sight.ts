import { vi } from 'vitest'

/** For tests of pictures that only move where they can be seen: everything can. Undone by `vi.unstubAllGlobals`. */
export function putEverythingInSight(): void {
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      readonly tell: (entries: { isIntersecting: boolean }[]) => void
      constructor(tell: (entries: { isIntersecting: boolean }[]) => void) {
        this.tell = tell
      }
      observe() {
        this.tell([{ isIntersecting: true }])
      }
      disconnect() {}
    },
  )
}
