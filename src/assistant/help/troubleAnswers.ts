/*
 * Turns what is known about a device or a cabin into one piece of advice for a user who has
 * trouble with sound. The `kind` of the state picks the branch: a screen state is judged by
 * platform and abilities, a cabin state by a chain of checks. Both chains return at the first
 * match, so the order of the checks decides which reason the user hears, and moving one changes
 * the answers. Nothing is measured or stored here: the answer depends on the arguments alone.
 */
import type { CabinTransport } from '@/assistant/help/cabinTransport'
import type { TroubleTopic } from '@/assistant/help/troubleTopics'
import type { CabinVoice } from '@/cabins/musicRoomSnapshot'
import type { PlatformKind } from '@/core/platform/detect'
import type { ScreenId, SettingsSectionId } from '@/core/screens'
import type { PermissionWord } from '@/settings/readiness/permissionReport'

/** A place that an answer leads to. */
export type AssistantTarget = { kind: 'settings'; section: SettingsSectionId } | { kind: 'screen'; screen: ScreenId }

/**
 * A button offered below the text: `label` is what it says, `target` is where it leads.
 */
interface TroubleAction {
  label: string
  target: AssistantTarget
}

/**
 * Without an action the text stands alone, as for a user who isn't signed in, where no screen of
 * this program is offered.
 */
export interface TroubleAnswer {
  text: string
  action?: TroubleAction
}

/** Null: the device didn't say. */
export interface ScreenState {
  kind: 'screen'
  platform: PlatformKind
  /** The screen can be shown. */
  capture: boolean | null
  /** So can the device's sound, without that of this program. */
  audio: boolean | null
  microphone: PermissionWord
}

/**
 * `transport`, `missingLocalTrack` and `playbackBlocked`, which the checks below read, come from
 * `CabinTransport`.
 */
export interface CabinState extends CabinTransport {
  kind: 'cabin'
  signedIn: boolean
  online: boolean
  voice: CabinVoice
  /** In a call, or in the voice of a group. */
  inCall: boolean
  micOn: boolean
  ptt: boolean
  deafened: boolean
  microphone: PermissionWord
}

/**
 * One object is shared by many answers, so it must not be changed by whoever receives it.
 */
const openRoomsAction: TroubleAction = {
  label: 'Открыть Шаттл',
  target: { kind: 'screen', screen: 'rooms' },
}
const openAudioSettingsAction: TroubleAction = {
  label: 'Открыть параметры звука',
  target: { kind: 'settings', section: 'audio' },
}

const inRooms = (text: string): TroubleAnswer => ({ text, action: openRoomsAction })

/**
 * The opening of each full instruction for showing the screen with sound. Platform steps are
 * appended after a space, so it has to end as a complete sentence.
 */
const SHOW_WITH_SOUND = 'Нажмите монитор в каюте или звонке, выберите «Весь экран» и включите «Звук устройства».'

/**
 * Abilities may be null, so they are compared with `false` outright: an unknown ability must not
 * be reported as a missing one. Platforms other than Android and the web share the last two
 * answers.
 */
function screenAnswer({ platform, capture, audio, microphone }: ScreenState): TroubleAnswer {
  if (capture === false)
    return {
      text: 'Этот клиент не умеет показывать экран. Откройте Tremzor на устройстве, где доступна кнопка монитора.',
    }
  if (platform === 'android') {
    // An unknown `capture` gets its own answer only on Android; elsewhere the usual instruction is
    // given.
    if (capture === null)
      return inRooms(
        'Не удалось проверить поддержку показа на телефоне. В каюте проверьте, доступна ли кнопка монитора.',
      )
    // Comes before the microphone check, because the permission is asked for the sake of sound,
    // and without sound capture granting it would not help. Null goes on to the steps below.
    if (audio === false) return inRooms('Этот клиент может показать экран телефона, но захват звука здесь недоступен.')
    // Just these two states need a visit to the system settings first. Any other permission word
    // gets the full instruction.
    if (microphone === 'denied' || microphone === 'prompt-with-rationale')
      return inRooms(
        'Для показа со звуком разрешите Tremzor доступ к микрофону в настройках Android. Затем выберите «Экран телефона» и подтвердите системный запрос.',
      )
    return inRooms(
      `${SHOW_WITH_SOUND} Выберите «Экран телефона» и подтвердите системный запрос. Передаётся звук только приложений, которые разрешают захват. Звук Tremzor исключается.`,
    )
  }
  // `audio` isn't consulted here: the text itself warns that the show may go without sound, which
  // is settled in the browser's own window.
  if (platform === 'web')
    return inRooms(
      `${SHOW_WITH_SOUND} Подтвердите передачу звука в окне браузера. Если браузер не подтвердит исключение собственного звука, показ пойдёт без звука.`,
    )
  if (audio === false)
    return inRooms(
      'В этой версии Windows недоступен захват звука с исключением Tremzor. Здесь можно показать экран без звука.',
    )
  // `false` has returned above, so the second text is for null: the sound ability is still
  // unknown, and the user is told that it gets checked when a source is chosen.
  return inRooms(
    audio
      ? `${SHOW_WITH_SOUND} Выберите монитор. Звук Tremzor исключается.`
      : `${SHOW_WITH_SOUND} Совместимость звука проверяется при выборе источника.`,
  )
}

/**
 * Looks for a cause on the user's own side. Null means that none was found, and `cabinAnswer` then
 * goes on to the connection.
 */
function microphoneAnswer({ microphone, micOn, ptt, missingLocalTrack }: CabinState): TroubleAnswer | null {
  // First, because switching the microphone on is no use while access is denied.
  if (microphone === 'denied')
    return {
      text: 'Доступ к микрофону запрещён. Разрешите его в настройках устройства или сайта, затем включите микрофон в каюте.',
      action: openAudioSettingsAction,
    }
  // With `ptt` on, a closed microphone is normal between phrases, so the advice is to hold the
  // button, not to switch anything on.
  if (!micOn)
    return inRooms(
      ptt
        ? 'Включена рация. Удерживайте кнопку микрофона во время речи.'
        : 'Микрофон выключен. Нажмите его значок внизу каюты.',
    )
  // The microphone is on by now, so a missing track points at the device and not at the switch.
  if (missingLocalTrack)
    return inRooms(
      'Микрофон включён, но его дорожка не появилась. В каюте откройте шестерёнку «Звук и устройства» и проверьте выбранный микрофон.',
    )
  return null
}

/**
 * Goes from the widest cause to the narrowest: account, server, joining the voice, muted sound,
 * microphone, connection between participants. A later check relies on the earlier ones having
 * passed; a pending transport, say, means something only once the voice is joined.
 */
function cabinAnswer(state: CabinState, asksForMicrophone: boolean): TroubleAnswer {
  if (!state.signedIn) return { text: 'Войдите в аккаунт Tremzor, чтобы проверить звук в каюте.' }
  if (!state.online) return { text: 'Сейчас нет связи с сервером Tremzor. Проверьте звук после подключения.' }
  // Must stand before the next check. With `voice` 'off' and `inCall` true, that one would tell a
  // user who is talking in a call that he is outside any conversation.
  if (state.voice === 'off' && state.inCall)
    return {
      text: asksForMicrophone
        ? 'Вы сейчас в звонке. Проверьте, включён ли в нём микрофон и какой выбран в параметрах звука.'
        : 'Вы сейчас в звонке. Проверьте, какое устройство вывода выбрано в параметрах звука.',
      action: openAudioSettingsAction,
    }
  if (state.voice === 'off')
    return inRooms('Вы сейчас вне голосового разговора. Войдите в голос каюты и повторите проверку.')
  if (state.voice === 'joining')
    return inRooms(
      'Подключение к голосу ещё идёт. Если оно затянется, откройте в шапке каюты «Ещё о каюте» → «Журнал каюты».',
    )
  // Applies to both topics, so a microphone question from a deafened user also gets this answer.
  if (state.deafened) return inRooms('В каюте отключён звук. Нажмите кнопку с наушниками, чтобы его вернуть.')
  // A playback question skips the microphone checks: a closed microphone doesn't explain why
  // others can't be heard.
  const microphone = asksForMicrophone ? microphoneAnswer(state) : null
  if (microphone) return microphone
  if (state.transport === 'failed')
    return inRooms(
      'Голосовое соединение с участниками не установилось или прервалось. Откройте «Ещё о каюте» → «Журнал каюты», чтобы посмотреть состояние связи.',
    )
  if (state.transport === 'pending')
    return inRooms(
      'Голосовое соединение с участниками ещё устанавливается. Если звук не появится, откройте «Ещё о каюте» → «Журнал каюты».',
    )
  // Nothing was found, so the user is sent to the device settings and the log. `playbackBlocked`
  // is left to the playback question below.
  if (asksForMicrophone)
    return inRooms(
      'Причина пока не видна. Проверьте микрофон через шестерёнку «Звук и устройства», затем откройте «Ещё о каюте» → «Журнал каюты».',
    )
  return inRooms(
    state.playbackBlocked
      ? 'Воспроизведение в каюте остановилось. Проверьте вывод звука через шестерёнку «Звук и устройства».'
      : 'Причина пока не видна. Проверьте вывод через шестерёнку «Звук и устройства» и громкость собеседника в его меню.',
  )
}

/** The first reason that explains the trouble, and the way out of it. */
export const troubleshootAnswer = (topic: TroubleTopic, state: ScreenState | CabinState): TroubleAnswer =>
  state.kind === 'screen' ? screenAnswer(state) : cabinAnswer(state, topic === 'cabin-microphone')
