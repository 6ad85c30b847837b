import { describe, expect, test, vi } from 'vitest'
import { answerHelpQuestion } from '@/assistant/help/answerHelp'
import { cabinVoiceTransport } from '@/assistant/help/cabinTransport'
import { type CabinState, type ScreenState, troubleshootAnswer } from '@/assistant/help/troubleAnswers'
import { classifyTroubleTopic } from '@/assistant/help/troubleTopics'
import type { CabinDiagnosticsPeerEntry, CabinDiagnosticsSnapshot } from '@/cabins/journal/journalFormat'

vi.mock('@/assistant/voice/voiceSession', () => ({ canUseVoice: () => true }))

test.each([
  ['Меня не слышно!', 'cabin-microphone'],
  ['я не слышу', 'cabin-playback'],
  ['микрофон не работает', null],
  ['в каюте не работает микрофон', 'cabin-microphone'],
  ['В шаттле пропал звук…', 'cabin-playback'],
  ['в каюте весело', null],
  ['как показать экран со звуком', 'screen-audio'],
  [`меня не слышно в каюте${' и'.repeat(150)}`, null],
  ['?!', null],
])('«%s» complains of %s', (question, topic) => expect(classifyTroubleTopic(question)).toBe(topic))

describe('the voices of a cabin', () => {
  const NOW = 1_000_000
  type Peer = Partial<Omit<CabinDiagnosticsPeerEntry, 'media'>> & { ice?: string; connection?: string; age?: number }
  const journal = (peers: Peer[], fields: object = {}) =>
    ({
      active: true,
      voice: 'on',
      inCall: false,
      startedAt: NOW - 60_000,
      events: [{ code: 'VOICE_ON', at: NOW - 30_000, level: 'info' }],
      peers: peers.map(({ ice = 'new', connection = 'new', age = 1000, ...peer }) => ({
        kind: 'voice',
        state: 'connected',
        signaling: 'authenticated',
        media: { sampledAt: NOW - age, ice, connection },
        localAudio: { live: 1 },
        ...peer,
      })),
      ...fields,
    }) as unknown as CabinDiagnosticsSnapshot
  const playback = (fields: object) =>
    ({ present: true, paused: false, errorCode: null, ...fields }) as CabinDiagnosticsPeerEntry['playback']
  const heard = { live: 1, enabled: 1, muted: 0 }

  test.each<[why: string, journal: CabinDiagnosticsSnapshot | null, expected: object]>([
    ['nobody looked', null, { transport: 'unknown' }],
    ['one is enough', journal([{ state: 'failed' }, {}]), { transport: 'connected', missingLocalTrack: false }],
    ['an old look tells nothing', journal([{ state: 'failed', age: 8000 }]), { transport: 'unknown' }],
    [
      'nor one before the voice began',
      journal([{ age: 1000 }], { events: [{ code: 'VOICE_ON', at: NOW }] }),
      { transport: 'unknown' },
    ],
    ['all failed', journal([{ state: 'failed' }, { state: 'disconnected', ice: 'failed' }]), { transport: 'failed' }],
    [
      'all on their way',
      journal([{ state: 'new' }, { state: 'unknown', signaling: 'pending' }]),
      { transport: 'pending' },
    ],
    ['neither', journal([{ state: 'failed' }, { state: 'connecting' }]), { transport: 'unknown' }],
    ['the voice is off', journal([{}], { voice: 'off' }), { transport: 'unknown' }],
    [
      'no sound of the own microphone',
      journal([{ localAudio: { live: 0, enabled: 0, muted: 0 } }]),
      { missingLocalTrack: true },
    ],
    [
      'one plays',
      journal([{ playback: playback({ errorCode: 3 }) }, { playback: playback({}) }]),
      { playbackBlocked: false },
    ],
    [
      'none plays',
      journal([{ playback: playback({ errorCode: 3 }) }, { playback: playback({ paused: true }), remoteAudio: heard }]),
      { playbackBlocked: true },
    ],
    ['nobody speaks', journal([{ playback: playback({ paused: true }) }]), { playbackBlocked: false }],
  ])('%s', (_why, snapshot, expected) => expect(cabinVoiceTransport(snapshot, NOW)).toMatchObject(expected))
})

test.each<[starts: string, topic: 'cabin-microphone' | 'cabin-playback', change: Partial<CabinState>]>([
  ['Войдите в аккаунт', 'cabin-microphone', { signedIn: false, online: false }],
  ['Сейчас нет связи', 'cabin-microphone', { online: false }],
  ['Вы сейчас вне', 'cabin-playback', { voice: 'off', deafened: true }],
  ['Вы сейчас в звонке. Проверьте, включён', 'cabin-microphone', { voice: 'off', inCall: true }],
  ['Вы сейчас в звонке. Проверьте, какое', 'cabin-playback', { voice: 'off', inCall: true }],
  ['Подключение к голосу', 'cabin-playback', { voice: 'joining' }],
  ['В каюте отключён', 'cabin-microphone', { deafened: true, microphone: 'denied' }],
  ['Доступ к микрофону', 'cabin-microphone', { microphone: 'denied', micOn: false }],
  ['Включена рация', 'cabin-microphone', { micOn: false, ptt: true }],
  ['Микрофон выключен', 'cabin-microphone', { micOn: false }],
  ['Микрофон включён, но', 'cabin-microphone', { missingLocalTrack: true }],
  ['Голосовое соединение с участниками не', 'cabin-playback', { transport: 'failed', micOn: false }],
  ['Голосовое соединение с участниками ещё', 'cabin-microphone', { transport: 'pending' }],
  ['Воспроизведение', 'cabin-playback', { playbackBlocked: true }],
  ['Причина пока не видна. Проверьте вывод', 'cabin-playback', {}],
  ['Причина пока не видна. Проверьте микрофон', 'cabin-microphone', { playbackBlocked: true }],
])('«%s…» to %s', (starts, topic, change) => {
  const well: CabinState = {
    kind: 'cabin',
    signedIn: true,
    online: true,
    voice: 'on',
    inCall: false,
    micOn: true,
    ptt: false,
    deafened: false,
    microphone: 'granted',
    transport: 'connected',
    missingLocalTrack: false,
    playbackBlocked: false,
  }
  expect(troubleshootAnswer(topic, { ...well, ...change }).text).toMatch(new RegExp(`^${starts}`, 'u'))
})

test.each<[ends: string, state: Partial<ScreenState>]>([
  ['доступна кнопка монитора.', { capture: false }],
  ['доступна ли кнопка монитора.', { platform: 'android', capture: null }],
  ['захват звука здесь недоступен.', { platform: 'android', audio: false }],
  ['подтвердите системный запрос.', { platform: 'android', microphone: 'denied' }],
  ['Звук Tremzor исключается.', { platform: 'android' }],
  ['показать экран без звука.', { platform: 'desktop', audio: false }],
  ['Выберите монитор. Звук Tremzor исключается.', { platform: 'desktop', audio: true }],
  ['проверяется при выборе источника.', { platform: 'desktop' }],
  ['показ пойдёт без звука.', { platform: 'web', audio: false }],
])('showing a screen: «…%s»', (ends, state) => {
  const answer = troubleshootAnswer('screen-audio', {
    kind: 'screen',
    platform: 'web',
    capture: true,
    audio: null,
    microphone: 'granted',
    ...state,
  })
  expect(answer.text.endsWith(ends)).toBe(true)
})

test.each<[question: string, answer: { title?: string; text?: RegExp; aside?: boolean }]>([
  ['пароль от чата', { text: /^Я помогаю по справке/u }],
  ['ошибка в чате', { title: 'Чаты и звонки', aside: false }],
  ['шаттл и музыка', { title: 'Шаттл: голосовые каюты', aside: true }],
  ['голосовые', { title: 'Чаты и звонки' }],
  ['сколько стоит впн', { title: 'VPN', aside: false }],
  ['Привет, ТРЕ!', { text: /^Привет!/u, aside: true }],
  ['привет всем', { text: /^Пока я отвечаю/u }],
  ['напомни вечером выключить плиту', { text: /^Пока я отвечаю/u }],
  ['где мои ключи', { title: 'Шифрование' }],
  ['расскажи анекдот', { text: /^Четыре антенны/u, aside: false }],
  ['тре, сделай звук тише', { text: /^Тембр и громкость/u }],
  ['смотреть видео со звуком', { title: 'Чаты и звонки' }],
  ['как удалить сообщение', { title: 'Чаты', text: /правой кнопкой/u, aside: false }],
  ['удали последнее сообщение', { title: 'Чаты', text: /правой кнопкой/u }],
  ['как переслать фото внуку', { title: 'Чаты', text: /правой кнопкой/u }],
  ['отправила не тому что делать', { title: 'Чаты', text: /правой кнопкой/u }],
  ['как заблокировать человека', { title: 'Чаты', text: /правой кнопкой/u }],
  ['как выйти из группы', { title: 'Чаты', text: /правой кнопкой/u }],
  ['отправь фото анне', { title: 'Чаты', text: /скрепку/u }],
  ['скинь фотку', { title: 'Чаты', text: /скрепку/u }],
  ['не приходят сообщения', { title: 'Уведомления' }],
  ['убери звук', { title: 'Уведомления' }],
  ['где моя дочь', { title: 'Сервисы' }],
  ['где ребёнок', { title: 'Сервисы' }],
  ['перестань показывать где я', { title: 'Сервисы' }],
  ['удалить аккаунт', { title: 'Паспорт и Telegram' }],
  ['удалённый доступ', { title: 'Link – экран и файлы' }],
  ['как отправить фотографию', { title: 'Чаты', text: /скрепку/u }],
  ['как создать группу', { title: 'Чаты', text: /Создать канал/u }],
  ['как добавить друга', { title: 'Чаты', text: /Поиск контактов/u }],
  ['создать каюту', { title: 'Шаттл: голосовые каюты' }],
  ['где сейчас сын', { title: 'Сервисы', text: /на карте/u }],
  ['где мои дети на карте', { title: 'Сервисы' }],
  ['пропал звук', { title: 'Уведомления' }],
  ['как отключить звук сообщений', { title: 'Уведомления' }],
  ['слишком мелкие буквы', { title: 'Вид и шрифт' }],
  ['как включить хэй тре', { text: /^Нажмите микрофон/u }],
])('«%s»', (question, { title, text, aside }) => {
  const answer = answerHelpQuestion(question, 5)
  expect(answer?.entry?.title).toBe(title)
  if (text) expect(answer?.text).toMatch(text)
  if (aside !== undefined) expect(Boolean(answer?.aside)).toBe(aside)
})

test('what Telegram brings is told once a relay is set', () => {
  const about = (relay: boolean) => answerHelpQuestion('паспорт', 0, relay)?.text
  expect(about(false)).toContain('пока нельзя')
  expect(about(true)).toContain('можно привязать')
})
