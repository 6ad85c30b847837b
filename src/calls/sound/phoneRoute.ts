import { unlockMusicContext } from '@/calls/ports'
import {
  addNativeRouteListener,
  callAudioPlugin,
  getNativeRoute,
  type NativeRouteState,
  parseNativeRouteState,
} from '@/calls/sound/nativeCallAudio'
import {
  chooseCallRoute,
  nextRecentHeadset,
  nextRouteOnTap,
  type RouteWord,
  toCallRoute,
} from '@/calls/sound/routeChoice'
import { sound, tellSoundChange } from '@/calls/sound/routeState'
import { log } from '@/core/log/logger'

/* An Android phone leads the sound of calls itself; here it is told what for, and asked where it goes. */

/** Raised with each session of sound: answers of an earlier one come too late. */
let generation = 0
let starting: Promise<void> | undefined
let stopping: Promise<void> | undefined
let listening = false
let told = { mix: false, microphone: false }

const plugin = () => {
  const found = callAudioPlugin()
  if (!found) throw new Error('no CallAudio plugin')
  return found
}
const wantedMode = () => ({ mix: !sound.users.has('call'), microphone: [...sound.users.values()].includes(true) })
const automatic = () => toCallRoute(chooseCallRoute(sound.available, null, sound.recentHeadset))

function adopt({ active, available, current, user }: NativeRouteState): void {
  if (active === false && sound.active) {
    log.warn('call', 'android call audio dropped natively')
    sound.active = false
  }
  if (available.length) {
    sound.recentHeadset = nextRecentHeadset(sound.available, available, sound.recentHeadset)
    sound.available = available
  }
  sound.route = toCallRoute(current)
  sound.userChoice = user ?? null
  tellSoundChange()
}

async function listen(): Promise<void> {
  if (listening) return
  listening = true
  const undo = await addNativeRouteListener((state) => {
    if (!sound.active) return
    log.info('call', 'android route', state)
    adopt(state)
  })
  if (!undo) listening = false // the next start tries again
}

async function start(): Promise<void> {
  generation++
  void listen()
  sound.available = []
  sound.recentHeadset = null
  const mode = wantedMode()
  try {
    const answer = await plugin().start({ speaker: false, defaultSpeaker: false, ...mode })
    told = mode
    if (mode.mix) unlockMusicContext()
    sound.active = true
    const state = parseNativeRouteState(answer)
    if (state) adopt(state)
    else {
      const bluetooth = (answer as { bluetooth?: unknown } | null)?.bluetooth === true
      sound.available = bluetooth ? ['bt', 'earpiece', 'speaker'] : ['earpiece', 'speaker']
      sound.userChoice = null
      sound.route = automatic()
      tellSoundChange()
    }
    log.info('call', 'android call audio on', { route: sound.route, available: sound.available })
  } catch (error) {
    log.warn('call', 'call audio start failed', error)
  }
}

let syncing: Promise<void> = Promise.resolve()

/** The phone hears of the last state, however many changes there were. */
const syncMode = (): Promise<void> => (syncing = syncing.then(sendMode))

async function sendMode(): Promise<void> {
  while (sound.active && sound.users.size) {
    const mode = wantedMode()
    const isSame = (other: typeof mode) => other.mix === mode.mix && other.microphone === mode.microphone
    if (isSame(told)) return
    try {
      await plugin().setMix({ ...mode, defaultSpeaker: false })
      told = mode
      if (mode.mix && sound.active) unlockMusicContext()
    } catch (error) {
      log.warn('call', 'mix focus failed', error)
      if (isSame(wantedMode())) return
    }
  }
}

export async function startPhoneSound(): Promise<void> {
  while (stopping) await stopping
  if (!sound.users.size) return
  if (starting) await starting
  else if (!sound.active) {
    starting = start().finally(() => (starting = undefined))
    return starting
  }
  await syncMode()
}

export async function stopPhoneSound(): Promise<void> {
  generation++
  stopping ??= stop().finally(() => (stopping = undefined))
  await stopping
}

async function stop(): Promise<void> {
  if (starting) await starting
  if (sound.users.size) return void syncMode()
  sound.userChoice = sound.recentHeadset = null
  if (!sound.active) return
  sound.active = false
  await syncing
  try {
    await plugin().stop()
    log.info('call', 'android call audio off')
  } catch (error) {
    log.warn('call', 'call audio stop failed', error)
  }
  sound.route = 'ear'
  sound.available = []
  told = { mix: false, microphone: false }
  tellSoundChange()
}

export const syncPhoneMode = syncMode

/** Asks the phone; `taken` gets an answer that still counts. */
async function ask(failure: string, question: () => Promise<unknown>, taken: (state: NativeRouteState | null) => void) {
  const asked = generation
  try {
    const answer = await question()
    if (asked === generation && sound.active) taken(parseNativeRouteState(answer))
  } catch (error) {
    log.warn('call', failure, error)
  }
}

export function cyclePhoneRoute(): Promise<void> {
  const next = nextRouteOnTap(sound.route, sound.available, sound.recentHeadset)
  const on = next.route === 'speaker'
  return ask(
    'speaker toggle failed',
    () => plugin().setSpeaker({ on }),
    (state) => {
      if (state) return adopt(state)
      sound.route = on ? 'speaker' : automatic()
      sound.userChoice = next.user
      tellSoundChange()
    },
  )
}

const isMissing = (error: unknown) => {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
  return code === 'UNIMPLEMENTED' || /not implemented|unimplemented/i.test(String(message))
}

export function setPhoneRoute(route: RouteWord): Promise<void> {
  const asked = generation
  const question = () =>
    plugin()
      .setRoute({ route })
      .catch((error: unknown) => {
        log.warn('call', 'setRoute failed', error)
        if (asked !== generation || !sound.active || !isMissing(error)) return null
        return plugin() // an older app knows only the loudspeaker
          .setSpeaker({ on: route === 'speaker' })
          .catch(() => null)
      })
  return ask('setRoute failed', question, (state) => state && adopt(state))
}

export const resetPhoneRoute = (): Promise<void> =>
  ask(
    'automatic route failed',
    () => plugin().setSpeaker({ on: false }),
    (state) => {
      if (state) return adopt(state)
      sound.userChoice = null
      sound.route = automatic()
      tellSoundChange()
    },
  )

export async function refreshPhoneRoute(): Promise<void> {
  const asked = generation
  const state = await getNativeRoute()
  if (asked !== generation || !state) return
  if (sound.active) adopt(state)
  else sound.available = state.available
}
