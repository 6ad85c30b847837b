/*
 * Keeps the sound of calls and music on one output device and publishes how that went.
 * `wantedDevice` picks the device from the settings and the call's route, `currentSinks` gathers
 * what plays, and `applyOnce` switches the sinks one by one, its runs passing through one queue.
 * `epoch` ties it together: a run remembers the number it was asked under and gives up with
 * `CHANGED` once that number has moved on. On Android nothing is switched here.
 */
import { type CallOutputDevice, getCallOutputDevices } from '@/calls/sound/outputDevices'
import { isHeadset } from '@/calls/sound/routeChoice'
import { dropRouteChoice, sound, tellSoundChange } from '@/calls/sound/routeState'
import { userErrorText } from '@/core/errorText'
import { detectPlatform } from '@/core/platform/detect'
import { useSettings } from '@/core/settings/settingsStore'
import { taskQueue } from '@/core/taskQueue'

/** What plays the sound of calls and cabins. */
type CallSink = HTMLMediaElement | AudioContext
/**
 * Not every browser has `setSinkId`, and the `sinkId` of an `AudioContext` may be an object
 * instead of a string, so both are checked where they are used.
 */
type Switchable = CallSink & { setSinkId?: (id: string) => Promise<void>; sinkId?: unknown }

interface CallOutputDeviceState {
  requestedId: string
  /** What every sink plays on. */
  appliedId: string | null
  status: 'idle' | 'applying' | 'applied' | 'unavailable' | 'failed'
  message: string
}

const CHANGED = 'Выбор вывода изменился'
const NO_CHOICE = 'В этом браузере выбор устройства вывода недоступен'
const FAILED = 'Не удалось переключить устройство вывода'
const GONE = 'Выбранное устройство отключено или недоступно'

let state: CallOutputDeviceState = {
  requestedId: 'default',
  appliedId: null,
  status: 'idle',
  message: 'Вывод ещё не применён',
}
export const getCallOutputDeviceState = (): CallOutputDeviceState => ({ ...state })

/**
 * `appliedId` is filled only with the status 'applied'; any other report clears it. An unchanged
 * state is not announced, and comparing as JSON works because both objects list their keys in the
 * same order.
 */
function report(requestedId: string, status: CallOutputDeviceState['status'], message: string): void {
  const next = { requestedId, appliedId: status === 'applied' ? requestedId : null, status, message }
  if (JSON.stringify(next) === JSON.stringify(state)) return
  state = next
  tellSoundChange()
}

const sinks = new Set<Switchable>()
/** The shared music's contexts, each with the choice that it last followed. */
const musicSinks = new Map<AudioContext, string>()
/**
 * The device that each sink was last switched to, which lets a run skip those already in place.
 * Weak, so that a sink nobody uses any more isn't held here.
 */
let applied = new WeakMap<Switchable, string>()
/** Raised by whatever may change the wanted device. */
let epoch = 0
/**
 * The epoch of a selection that is still being checked and isn't in the settings yet.
 */
let pendingSelection: number | undefined
const inTurn = taskQueue()

const isPhone = () => detectPlatform() === 'android'
export const canChooseOutput = (): boolean =>
  typeof HTMLMediaElement !== 'undefined' && typeof HTMLMediaElement.prototype.setSinkId === 'function'

/** A route that the user chose in the call goes before the device of the settings. */
function wantedDevice(): string {
  // For example, with 'usb-1' stored and no choice made in the call, the answer is 'usb-1'. An
  // explicitly stored 'default' also wins over a connected headset. Otherwise a headset route
  // gives that headset's output, and the loudspeaker's own id is used only if the user chose the
  // speaker; what has no known id falls to 'default'.
  const { audioOutputId, audioOutputExplicit } = useSettings.getState()
  const stored = audioOutputId || 'default'
  if (!sound.userChoice && (audioOutputExplicit || stored !== 'default')) return stored
  if (!sound.userChoice && !sound.users.has('call')) return 'default'
  if (isHeadset(sound.route)) return sound.headsetOutputs[sound.route] ?? 'default'
  return (sound.userChoice === 'speaker' && sound.loudspeaker) || 'default'
}

function currentSinks(extra?: Switchable): Switchable[] {
  // Closed contexts can't play again, and nobody unregisters them, so they are dropped whenever
  // the sinks are gathered.
  for (const context of musicSinks.keys()) if (context.state === 'closed') musicSinks.delete(context)
  return [...new Set<Switchable>([...sinks, ...musicSinks.keys(), ...(extra ? [extra] : [])])]
}

/** The system's output has no id of its own for a sink. */
const sinkId = (device: string) => (device === 'default' ? '' : device)

/** Rejects with a text for the user: the browser's own reasons are in English. */
async function switchSink(sink: Switchable, device: string): Promise<void> {
  if (sink.setSinkId) {
    try {
      return await sink.setSinkId(sinkId(device))
    } catch (error) {
      throw new Error(FAILED, { cause: error })
    }
  }
  // A sink that can't be switched is acceptable in one case: a music context already on the
  // system's output when that is the wanted one. Otherwise the run fails, as part of the sound
  // would stay elsewhere.
  const usual = !sink.sinkId || sink.sinkId === 'default'
  if (!(musicSinks.has(sink as AudioContext) && device === 'default' && usual))
    throw new Error('Браузер не позволяет переключить весь текущий звук')
}

async function applyOnce(started: number, extra?: Switchable): Promise<void> {
  // Called after each wait, since the wanted device may have changed meanwhile and an older run
  // must not mark sinks or report for a newer one.
  const check = () => {
    if (started !== epoch) throw new Error(CHANGED)
  }
  check()
  const wanted = wantedDevice()
  if (pendingSelection === started) return // it applies once it is saved
  const onWanted = (sink: Switchable) => applied.get(sink) === wanted
  try {
    const first = currentSinks(extra)
    // Reported only if something has to move or nothing plays yet, so a repeated run with all
    // sinks in place doesn't flash 'applying' at listeners.
    if (!first.length || !first.every(onWanted)) report(wanted, 'applying', 'Переключаем устройство вывода')
    if (!canChooseOutput()) throw new Error(NO_CHOICE)
    const devices = await getCallOutputDevices()
    check()
    if (!devices.some(({ deviceId }) => deviceId === wanted)) {
      // A browser may keep a sink silent whose device is gone.
      for (const sink of currentSinks(extra)) {
        await switchSink(sink, 'default').catch(() => {})
        check()
        applied.set(sink, 'default')
      }
      const message = `${GONE}. Система могла сменить выход.`
      report(wanted, 'unavailable', message)
      throw new Error(message)
    }
    let left = currentSinks(extra)
    // Sinks may register while others are being switched. If C appears while B is switched, the
    // next round sees A, B and C and touches only C; the loop ends when a fresh list is wholly on
    // the wanted device.
    while (!left.every(onWanted)) {
      for (const sink of left) {
        check()
        // A sink unregistered since the list was made is passed over.
        if (onWanted(sink) || !currentSinks(extra).includes(sink)) continue
        await switchSink(sink, wanted)
        check()
        applied.set(sink, wanted)
      }
      left = currentSinks(extra)
    }
    if (left.length) report(wanted, 'applied', 'Устройство применено к текущему звуку')
    else report(wanted, 'idle', 'Выбор сохранён. Применится, когда появится звук.')
  } catch (error) {
    // An outdated run leaves the state to its successor, and 'unavailable' keeps its more exact
    // message.
    if (started === epoch && state.status !== 'unavailable') report(wanted, 'failed', userErrorText(error, FAILED))
    throw error
  }
}

function apply(extra?: CallSink): Promise<void> {
  if (isPhone()) return Promise.resolve()
  // Taken when asked, not when the queue gets to it, so runs overtaken while they waited end at
  // their first check.
  const started = epoch
  return inTurn(() => applyOnce(started, extra))
}

/** The state tells how it went. */
export const applyCallOutput = (sink?: CallSink | null): Promise<void> => apply(sink ?? undefined).catch(() => {})

/** The wanted device may be another one now. */
export function reapplyOutput({ forget = false } = {}): Promise<void> {
  epoch++
  // Without the remembered devices every sink is set again, even to the id it already had.
  if (forget) applied = new WeakMap()
  return applyCallOutput()
}

/** Makes it follow the chosen output until the answer is called. */
export function registerCallSink(sink: CallSink | null | undefined): () => void {
  if (!sink) return () => {}
  sinks.add(sink)
  void applyCallOutput()
  return () => {
    // Calling it twice is harmless: the second time there is nothing to delete and no new run.
    if (sinks.delete(sink)) void applyCallOutput()
  }
}

export async function syncMusicSink(context: AudioContext): Promise<void> {
  if (isPhone() || context.state === 'closed') return
  // Such as '4|default'. The same epoch and device as last time means that this context has
  // nothing new to follow.
  const key = `${epoch}|${wantedDevice()}`
  if (musicSinks.get(context) === key) return
  musicSinks.set(context, key)
  await applyCallOutput()
}

/**
 * Tells the settings listener at the end to ignore a write made here. It works for listeners that
 * run before `patch` returns.
 */
let ownChange = false

/** Writes the settings without hearing of it as the user's choice. */
export function storeOutput(audioOutputId: string, audioOutputExplicit: boolean): void {
  ownChange = true
  try {
    useSettings.getState().patch({ audioOutputId, audioOutputExplicit })
  } finally {
    ownChange = false
  }
}

/** Saves the user's device and moves the sound there. Fails with a text for him. */
export async function selectCallOutputDevice(deviceId: string): Promise<void> {
  if (isPhone()) throw new Error('На телефоне выберите системный маршрут вывода')
  // The new epoch stops runs under way, and a run started under it returns early until the device
  // is saved.
  const selection = (pendingSelection = ++epoch)
  report(deviceId, 'applying', 'Проверяем устройство вывода')
  try {
    if (!canChooseOutput()) throw new Error(NO_CHOICE)
    const devices: CallOutputDevice[] = await getCallOutputDevices()
    if (selection !== epoch) throw new Error(CHANGED)
    if (!devices.some((device) => device.deviceId === deviceId)) throw new Error(GONE)
    // Must be cleared before `apply`, which runs under this same epoch and would otherwise return
    // without switching. The route choice goes first too, since it outranks the stored device.
    pendingSelection = undefined
    dropRouteChoice()
    storeOutput(deviceId, true)
    await apply()
  } catch (error) {
    if (selection === epoch && state.status !== 'failed' && state.status !== 'unavailable')
      report(deviceId, 'failed', userErrorText(error, 'Не удалось выбрать устройство вывода'))
    throw error
  } finally {
    // A later selection has put its own number here, and that one must stay.
    if (pendingSelection === selection) pendingSelection = undefined
  }
}

useSettings.subscribe((now, before) => {
  const same = now.audioOutputId === before.audioOutputId && now.audioOutputExplicit === before.audioOutputExplicit
  if (same || ownChange || isPhone()) return
  // Otherwise a route chosen during the call would still outrank the device just set.
  dropRouteChoice()
  void reapplyOutput()
})
