/*
 * Turns the current state of a video, its source and up to two connection samples into labelled
 * text rows for display. Values come straight from the newest sample, while rates compare it with
 * an earlier one through counterRate. What is not known stays undefined until the formatting step,
 * so a missing sample still gives the full list of rows. Nothing is stored between calls, so the
 * caller has to keep the earlier sample.
 */
import { counterRate, type MediaCounters, type MediaDiagnosticsSample } from '@/calls/stats/mediaSample'
import type { MediaViewerSource } from '@/callui/viewer/viewerSource'
import { formatMeasure, readMediaVolume } from '@/callui/viewer/viewerState'
import { wordFor } from '@/core/countOf'

export type StatusRow = readonly [label: string, value: string]

const UNKNOWN = 'Недоступно'

const INCOMING_SOUND = {
  call: 'Микрофон и системный звук в общей дорожке – отдельно не различить',
  camera: 'Отдельный голос каюты; состав дорожки не сообщён',
  screen: 'Отдельная дорожка демонстрации',
}
const ROUTES = { relay: 'Через реле', direct: 'Прямой' }

/** Since the connection began, in percent. */
function loss({ packets, lost }: MediaCounters = {}): number | undefined {
  // Without both counters, or before any packet was counted, there is no share to give, and a
  // division by zero is avoided.
  if (packets === undefined || lost === undefined || packets + lost <= 0) return undefined
  // The lost counter can go below zero when duplicates arrive. With 100 packets and -2 lost the
  // answer is 0 %, not a negative share; with 95 and 5 it is 5 / 100, so 5 %.
  const missing = Math.max(0, lost)
  return (missing / (packets + missing)) * 100
}

/**
 * Keeps "not reported" apart from a plain false.
 */
const choose = (flag: boolean | undefined, missing: string, yes: string, no: string) =>
  flag === undefined ? missing : flag ? yes : no

function playback(video: HTMLVideoElement | null, source: MediaViewerSource): StatusRow[] {
  // Sound may be played by a separate audio element. If the source offers a reader for it, that
  // answer counts even when it is null, and the video is not used instead.
  const player = source.readAudioElement ? source.readAudioElement() : video
  const viewer = source.viewerAudio && readMediaVolume(video, source.viewerAudio)
  // The viewer's own volume setting, where there is one, decides in place of the element's volume;
  // a muted element is silent in either case.
  const silent = player && (player.muted || (viewer ? viewer.muted : player.volume === 0))
  const plays = !player
    ? UNKNOWN
    : silent
      ? 'Выключен у вас'
      : player.paused
        ? 'Пауза / запуск заблокирован'
        : 'Плеер воспроизводит'
  // Other kinds of srcObject have no audio tracks, hence the optional call.
  const stream = video?.srcObject as Partial<MediaStream> | null | undefined
  const tracks = stream?.getAudioTracks?.() ?? []
  // A muted track is one whose source delivers no data at the moment, which differs from being
  // disabled.
  const heard = tracks.some(({ readyState, enabled, muted }) => readyState === 'live' && enabled && !muted)
  return [
    ['Воспроизведение звука', plays],
    ['Громкость плеера', player ? `${Math.round((viewer?.volume ?? player.volume) * 100)} %` : UNKNOWN],
    ['Аудиодорожка видео', tracks.length ? (heard ? 'Есть, включена' : 'Есть, выключена / нет данных') : 'Нет'],
  ]
}

/** What happens to a viewed video and its sound. Rates need an earlier sample of the same connection. */
export function mediaStatusRows(
  video: HTMLVideoElement | null,
  source: MediaViewerSource,
  sample?: MediaDiagnosticsSample | null,
  earlier?: MediaDiagnosticsSample | null,
): StatusRow[] {
  const now: Partial<MediaDiagnosticsSample> = sample ?? {}
  // Counters of two different connections must not be subtracted from each other. The first test
  // also keeps two missing samples from counting as the same connection.
  const same = now.sampledFor !== undefined && now.sampledFor === earlier?.sampledFor
  // Left empty when the samples do not match, so each rate gets undefined as its earlier value.
  const before: Partial<MediaDiagnosticsSample> = same && earlier ? earlier : {}
  const elapsed = (now.sampledAt ?? 0) - (before.sampledAt ?? 0)
  type Part = 'audioReceived' | 'audioSent' | 'videoReceived' | 'videoSent'
  const rate = (part: Part, counter: keyof MediaCounters) =>
    counterRate(now[part]?.[counter], before[part]?.[counter], elapsed)
  // Bytes per second become kilobits: 16000 * 8 / 1000 gives 128.
  const bits = (part: Part) => {
    const bytes = rate(part, 'bytes')
    return formatMeasure(bytes === undefined ? undefined : (bytes * 8) / 1000, 'кбит/с', 1)
  }
  // Both rates span the same interval, so their quotient is the share of concealed sound in it:
  // 480 of 48000 is 1 %. The row below shows no share when samples is zero or unknown.
  const samples = rate('audioReceived', 'totalSamples')
  const concealed = rate('audioReceived', 'concealedSamples')
  // Empty defaults let the rows read single fields even if a whole part is absent from the sample.
  const { audioReceived: audio = {}, videoReceived: film = {} } = now
  return [
    ['Источник', source.title],
    ...playback(video, source),
    [
      'Ваш звук компьютера в отправке',
      choose(now.systemAudio, 'Недоступно на этом устройстве', 'Захвачен и подключён к отправке', 'Не подключён'),
    ],
    ['Ваш микрофон (дорожка)', choose(now.microphone, UNKNOWN, 'Включён', 'Выключен')],
    ['Источник входящего звука', INCOMING_SOUND[source.kind]],
    ['Соединение', now.connection ?? UNKNOWN],
    ['ICE', now.ice ?? UNKNOWN],
    ['Маршрут', now.route ? ROUTES[now.route] : UNKNOWN],
    ['Ping (RTT)', formatMeasure(now.rttMs, 'мс')],
    ['Аудио принято', bits('audioReceived')],
    ['Аудио отправлено', bits('audioSent')],
    ['Видео принято', bits('videoReceived')],
    ['Видео отправлено', bits('videoSent')],
    ['Потери аудио с начала сеанса', formatMeasure(loss(now.audioReceived), '%', 1)],
    ['Потери видео с начала сеанса', formatMeasure(loss(now.videoReceived), '%', 1)],
    ['Дрожание аудио', formatMeasure(audio.jitterMs, 'мс', 1)],
    ['Буфер аудио (среднее)', formatMeasure(audio.bufferMs, 'мс', 1)],
    [
      'Восстановлено звука за интервал',
      formatMeasure(samples && concealed !== undefined ? (concealed / samples) * 100 : undefined, '%', 2),
    ],
    ['Эпизоды восстановления звука', formatMeasure(audio.concealmentEvents, '')],
    [
      'Коррекция темпа: добавлено / убрано',
      `${formatMeasure(audio.insertedSamples, '')} / ${formatMeasure(audio.removedSamples, '')}`,
    ],
    ['Буфер видео (среднее)', formatMeasure(film.bufferMs, 'мс', 1)],
    ['FPS приёма', formatMeasure(film.fps ?? rate('videoReceived', 'frames'), 'кадр/с', 1)],
    ['Зависания видео', formatMeasure(film.freezes, wordFor(film.freezes ?? 0, 'раз', 'раза', 'раз'))],
    ['Время зависаний', formatMeasure(film.freezeSeconds, 'с', 1)],
    ['Разрешение плеера', video?.videoWidth ? `${video.videoWidth} × ${video.videoHeight}` : UNKNOWN],
    [
      'Шифрование',
      now.dtls === 'connected' ? 'DTLS-SRTP; сигнализация OMEMO' : 'DTLS-SRTP ожидается; сигнализация OMEMO',
    ],
    ['DTLS', now.dtls ?? UNKNOWN],
    ['Шифр DTLS', now.dtlsCipher ?? UNKNOWN],
    ['Шифр SRTP', now.srtpCipher ?? UNKNOWN],
    ['Сверка личности', 'Требуется отдельная сверка отпечатков'],
  ]
}
