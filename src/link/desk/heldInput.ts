import { type LinkInput, platformBridge } from '@/core/platform/bridgeTypes'

/** What the viewer has pressed at this computer, each with the input that lets it go. */
const held = new Map<string, LinkInput>()

let lastClick = { x: 0, y: 0, at: -Infinity }
/** Until the page hears of a click. */
const CLICK_MS = 1000
/** The shell counts pixels of the screen, and the page perhaps larger ones. */
const NEAR = 3

/** Whether a press in this page was the viewer's, who did it in the picture. */
export function isViewersPress({ screenX, screenY }: { screenX: number; screenY: number }): boolean {
  const { x, y, at } = lastClick
  const isThere = (scale: number) => Math.hypot(screenX * scale - x, screenY * scale - y) <= NEAR
  return performance.now() - at < CLICK_MS && [1, devicePixelRatio].some(isThere)
}

const tellShell = (input: LinkInput): void => void (async () => platformBridge()?.linkInput?.(input))().catch(() => {}) // nobody here can do anything about it

/** Does at this computer what the viewer did. What isn't pressed, or was let go already, can't be let go. */
export function passInput(input: LinkInput): void {
  if (input.op === 'key') {
    const name = `key ${input.vk}`
    if (input.down) held.set(name, { ...input, down: false })
    else if (!held.delete(name)) return
  } else if (input.op === 'click') {
    const goesDown = input.b % 2 === 1
    const name = `button ${goesDown ? input.b : input.b - 1}`
    if (goesDown) held.set(name, { ...input, b: input.b + 1 })
    else if (!held.delete(name)) return
    if (input.b <= 2) lastClick = { x: input.x, y: input.y, at: performance.now() }
  } else if (input.op === 'move') {
    const { x, y } = input
    for (const [name, release] of held) if (release.op === 'click') held.set(name, { ...release, x, y })
  }
  tellShell(input)
}

/**
 * Lets go of all that is still pressed. Else the owner would find his mouse dragging or his Alt key down. To be called
 * while the shell still takes input.
 */
export function releaseHeldInput(): void {
  const releases = [...held.values()]
  held.clear()
  releases.forEach(tellShell)
}
