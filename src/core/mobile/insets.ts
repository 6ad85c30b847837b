import { answerWithin } from '@/core/answerWithin'
import { nativePlugin } from '@/core/platform/nativeRuntime'
import { requestGeneration } from '@/core/requestGeneration'

const ANSWER_LIMIT_MS = 2500
const SIDES = ['top', 'bottom', 'left', 'right'] as const

/** What the system bars cover of the page, in pixels. */
type Insets = Record<(typeof SIDES)[number], number>

let held: Insets = { top: 0, bottom: 0, left: 0, right: 0 }

export const getInsets = (): Insets => held

/** Publishes a report for the style sheets. While the bars change, the system may report none: that is skipped. */
export function applyScreenInsets(report: Partial<Record<keyof Insets, unknown>>): void {
  const side = (name: keyof Insets) => Number(report[name]) || 0
  const insets = { top: side('top'), bottom: side('bottom'), left: side('left'), right: side('right') }
  if (!insets.top && !insets.bottom && (held.top || held.bottom)) return
  held = insets
  for (const name of SIDES) document.documentElement.style.setProperty(`--sys-${name}`, `${insets[name]}px`)
}

/** The Android app's own answer, in the page's pixels: not every web view tells its insets to the style sheets. */
const shellInsets = () =>
  answerWithin<Partial<Insets>>(
    ANSWER_LIMIT_MS,
    async () => (await nativePlugin<{ screenInsets(): Promise<Partial<Insets>> }>('KeepAlive')?.screenInsets()) ?? {},
    {},
  )

/** Follows the system bars. Of the style sheets' insets, which an unseen element measures, and the app's the larger counts. */
export function initScreenInsets(): void {
  const probe = document.createElement('div')
  probe.style.cssText = 'position: fixed; visibility: hidden; pointer-events: none'
  for (const name of SIDES) probe.style.setProperty(`padding-${name}`, `env(safe-area-inset-${name}, 0px)`)
  document.body.append(probe)
  const publish = (shell: Partial<Insets>) => {
    const { paddingTop, paddingBottom, paddingLeft, paddingRight } = getComputedStyle(probe)
    const larger = (measured: string, told: unknown) => Math.max(parseFloat(measured) || 0, Number(told) || 0)
    applyScreenInsets({
      top: larger(paddingTop, shell.top),
      bottom: larger(paddingBottom, shell.bottom),
      left: larger(paddingLeft, shell.left),
      right: larger(paddingRight, shell.right),
    })
  }
  const generation = requestGeneration()
  const measure = async () => {
    const isCurrent = generation.begin()
    const shell = await shellInsets()
    if (isCurrent()) publish(shell)
  }
  publish({})
  void measure()
  for (const event of ['resize', 'tremzorinsets']) window.addEventListener(event, () => void measure())
}
