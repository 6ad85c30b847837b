import { log } from '@/core/log/logger'
import { detectPlatform } from '@/core/platform/detect'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'
import { minimizeCall } from '@/core/ports'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'

/** True when it used the back step. */
type BackHandler = () => boolean
/** Overlays lie above the settings and a call, navigation below them. */
type BackPriority = 'overlay' | 'navigation'

interface AppPlugin {
  minimizeApp(): Promise<void>
  addListener(event: 'backButton', listener: () => void): unknown
}

let entries: readonly { handler: BackHandler; priority: BackPriority }[] = []

/** On the web page, while its history holds nothing that a back step could take. */
let atFirstEntry = false

function pushEntry(state: { tremzor: 'root' } | { tremzor: 'chat'; jid: string }): void {
  atFirstEntry = false
  history.pushState(state, '')
}

/** Something opened that a back step closes: the browser's back button must not leave the page instead. */
export function expectBackStep(): void {
  if (atFirstEntry) pushEntry({ tremzor: 'root' })
}

/** Newest first, a handler may close or leave something at a back step. */
export function addBackHandler(handler: BackHandler, { priority = 'overlay' as BackPriority } = {}): () => void {
  const entry = { handler, priority }
  entries = [entry, ...entries]
  if (priority === 'overlay') expectBackStep()
  return () => {
    entries = entries.filter((other) => other !== entry)
  }
}

const runBackHandlers = (wanted: BackPriority): boolean =>
  entries.some(({ handler, priority }) => {
    if (priority !== wanted) return false
    try {
      return handler()
    } catch (error) {
      log.warn('app', 'back handler failed', error)
      return false
    }
  })

function closeSettings(): boolean {
  const { open, setOpen } = useSettings.getState()
  if (open) setOpen(false)
  return open
}

function closeChat(): boolean {
  const session = useSession.getState()
  if (!session.activeJid) return false
  session.setActive(null)
  return true
}

/** One back step: the first part of the program that has something to close takes it. */
export async function handleBackNavigation(): Promise<void> {
  if (runBackHandlers('overlay') || closeSettings() || minimizeCall() || runBackHandlers('navigation') || closeChat())
    return
  if (isNativeAndroid()) await nativePlugin<AppPlugin>('App')?.minimizeApp()
}

let stepRuns = false

async function runBackStep(fromHistory = false): Promise<void> {
  if (stepRuns) return
  stepRuns = true
  try {
    await handleBackNavigation()
  } catch (error) {
    log.warn('app', 'back navigation failed', error)
  }
  if (fromHistory) {
    pushEntry({ tremzor: 'root' })
    stepRuns = false // each is a press of its own, however soon it comes
  } else setTimeout(() => (stepRuns = false)) // Android reports one press through two events
}

function wireAndroidBack(): void {
  window.addEventListener('tremzorback', (event) => {
    event.preventDefault()
    void runBackStep()
  })
  try {
    const app = nativePlugin<AppPlugin>('App')
    if (!app) throw new Error('no App plugin')
    app.addListener('backButton', () => void runBackStep())
    log.info('app', 'back button wired')
  } catch (error) {
    log.warn('app', 'legacy back listener unavailable', error)
  }
}

function wireBrowserBack(): void {
  history.replaceState({ tremzor: 'root' }, '')
  atFirstEntry = true
  window.addEventListener('popstate', () => void runBackStep(true))
  useSession.subscribe(({ activeJid: jid }, { activeJid: before }) => {
    if (jid && jid !== before) pushEntry({ tremzor: 'chat', jid })
  })
}

let wired = false

/** Lets the platform's back button or gesture run back steps. Once per page. */
export function wireBackNavigation(): void {
  if (wired) return
  wired = true
  if (isNativeAndroid()) wireAndroidBack()
  else if (detectPlatform() === 'web') wireBrowserBack()
}
