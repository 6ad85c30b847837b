import type { TrackCounts } from '@/cabinmedia/voice/cabinPeerSample'
import type { CabinDiagnosticsPeerEntry, JournalMedia } from '@/cabins/journal/journalFormat'
import { cabinEventTexts } from '@/cabinui/journal/eventTexts'
import { connectionStateText, timeOfDay, UNKNOWN } from '@/cabinui/journal/journalWords'
import type { CandidateCounts } from '@/calls/ice/candidateCounts'
import type { NegotiationSnapshot } from '@/calls/ice/negotiationSnapshot'
import { counterRate, type MediaCounters } from '@/calls/stats/mediaSample'
import { formatMeasure } from '@/callui/viewer/viewerState'
import { countOf } from '@/core/countOf'

type Row = readonly [term: string, value: string]

const DESCRIPTIONS: Partial<Record<string, string>> = {
  offer: 'Предложение',
  answer: 'Ответ',
  pranswer: 'Предварительный ответ',
  rollback: 'Отмена',
}
const GATHERING: Partial<Record<string, string>> = {
  complete: 'Завершён',
  gathering: 'В процессе',
  new: 'Ещё не начат',
}

const addresses = (counts: CandidateCounts | undefined): string =>
  counts
    ? `${countOf(counts.host, 'локальный', 'локальных', 'локальных')}, ` +
      `${countOf(counts.reflexive, 'внешний', 'внешних', 'внешних')}, ${counts.relay} реле, ` +
      countOf(counts.other, 'прочий', 'прочих', 'прочих') +
      (counts.truncated ? ' – список ограничен' : '')
    : UNKNOWN

const tracks = (counts: TrackCounts | undefined): string =>
  counts
    ? `${countOf(counts.live, 'живая', 'живых', 'живых')}, ${counts.enabled} включено, ${counts.muted} без данных`
    : UNKNOWN

function negotiationRows(negotiation: NegotiationSnapshot): Row[] {
  const { direction, signalingState, gatheringState, relayConfigured } = negotiation
  const description = (type = '') => DESCRIPTIONS[type] ?? UNKNOWN
  const relay = relayConfigured ? 'Указано – доступность не проверена' : 'Не указано'
  return [
    ['Инициатор этой попытки', direction === 'outgoing' ? 'Это устройство' : 'Собеседник'],
    ['Согласование браузера', connectionStateText(signalingState)],
    [
      'Наше / чужое описание',
      `${description(negotiation.localDescriptionType)} / ${description(negotiation.remoteDescriptionType)}`,
    ],
    [
      'Ответ на наш запрос',
      negotiation.localSignalAcknowledged ? 'Получено подтверждение запроса' : 'Подтверждение ещё не получено',
    ],
    ['Сбор адресов', GATHERING[gatheringState ?? ''] ?? UNKNOWN],
    ['Реле в настройках соединения', relayConfigured === undefined ? UNKNOWN : relay],
    ['Адреса в нашем описании', addresses(negotiation.localCandidates)],
    ['Адреса в чужом описании', addresses(negotiation.remoteCandidates)],
  ]
}

function lossOf({ lost, packets }: MediaCounters): string {
  if (lost === undefined || packets === undefined || lost + packets === 0) return UNKNOWN
  return formatMeasure((lost / (lost + packets)) * 100, '%', 1)
}

function concealedOf({ concealedSamples, totalSamples }: MediaCounters): string {
  if (concealedSamples === undefined) return UNKNOWN
  return `${concealedSamples}${totalSamples === undefined ? '' : ` из ${totalSamples}`}`
}

type Part = 'audioSent' | 'audioReceived' | 'videoSent' | 'videoReceived'

function mediaRows(media: JournalMedia | null, earlier: JournalMedia | undefined): Row[] {
  const isSameSeries = media?.sampledFor !== undefined && earlier?.sampledFor === media.sampledFor
  const rate = (part: Part) => {
    const bytes =
      media && isSameSeries
        ? counterRate(media[part].bytes, earlier[part].bytes, media.sampledAt - earlier.sampledAt)
        : undefined
    return formatMeasure(bytes === undefined ? undefined : (bytes * 8) / 1000, 'кбит/с', 1)
  }
  const heard = media?.audioReceived ?? {}
  const count = (value: number | undefined) => value ?? UNKNOWN
  const route = { relay: 'Через реле', direct: 'Прямой' }
  return [
    ['Медиашифрование', media?.dtls === 'connected' ? 'DTLS-SRTP подключён' : 'Ещё не подтверждено'],
    ['ICE', connectionStateText(media?.ice)],
    ['Маршрут', media?.route ? route[media.route] : UNKNOWN],
    ['DTLS', connectionStateText(media?.dtls)],
    ['Шифр DTLS / SRTP', `${media?.dtlsCipher ?? UNKNOWN} / ${media?.srtpCipher ?? UNKNOWN}`],
    ['Задержка RTT', formatMeasure(media?.rttMs, 'мс')],
    ['Аудио отправлено / принято', `${rate('audioSent')} / ${rate('audioReceived')}`],
    ['Видео отправлено / принято', `${rate('videoSent')} / ${rate('videoReceived')}`],
    ['Потери аудио за сеанс', lossOf(heard)],
    ['Дрожание / буфер аудио', `${formatMeasure(heard.jitterMs, 'мс', 1)} / ${formatMeasure(heard.bufferMs, 'мс', 1)}`],
    ['Восстановлено аудиосэмплов', concealedOf(heard)],
    [
      'Обрывы / коррекция темпа',
      `${count(heard.concealmentEvents)} / +${count(heard.insertedSamples)} / −${count(heard.removedSamples)}`,
    ],
  ]
}

function playbackText(playback: CabinDiagnosticsPeerEntry['playback']): string {
  if (!playback) return UNKNOWN
  const { present, errorCode, muted, volume, paused, readyState } = playback
  if (!present) return 'Плеер не подключён'
  if (errorCode !== null) return `Ошибка плеера (${errorCode})`
  if (muted || volume === 0) return 'Выключено у вас'
  if (paused) return 'Пауза / запуск не разрешён'
  return readyState < 2 ? 'Плеер ждёт данные' : 'Плеер воспроизводит'
}

function playbackRows(playback: CabinDiagnosticsPeerEntry['playback']): Row[] {
  const player = playback?.present ? playback : undefined
  return [
    ['Воспроизведение', playbackText(playback)],
    ['Громкость плеера', player ? `${Math.round(player.volume * 100)}%` : UNKNOWN],
    [
      'Готовность / время плеера',
      player ? `${player.readyState} / ${formatMeasure(player.currentTime, 'с', 1)}` : UNKNOWN,
    ],
  ]
}

/** All that is known of a connection. Rates need an earlier sample of the same one. */
export function peerRows(entry: CabinDiagnosticsPeerEntry, earlier: JournalMedia | undefined): Row[] {
  const { kind, signaling, negotiation, failure, removedAt, media } = entry
  const sampledAt = media ? timeOfDay(media.sampledAt) : UNKNOWN
  return [
    ['Сигнализация', signaling === 'authenticated' ? 'Пакет OMEMO проверен' : 'Ждём проверенный пакет OMEMO'],
    ...(negotiation ? negotiationRows(negotiation) : []),
    ...(failure ? [['Последняя ошибка', cabinEventTexts[failure]] as const] : []),
    ...(removedAt ? [['Последний сохранённый замер', `${sampledAt} – соединение уже удалено`] as const] : []),
    ...mediaRows(media, earlier),
    ['Ваши аудиодорожки', tracks(entry.localAudio)],
    ['Входящие аудиодорожки', tracks(entry.remoteAudio)],
    ...(kind === 'screen-send' ? [] : playbackRows(entry.playback)),
  ]
}
