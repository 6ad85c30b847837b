import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  changeNoteDraft,
  closeNoteDraft,
  noteDraftStore,
  openNoteDraft,
  restoreNoteDraft,
} from '@/assistant/notes/noteDraft'
import { flushChatDrafts, resetChatDraftCache } from '@/chat/drafts/chatDrafts'
import { openItem, teachPhrase } from '@/assistant/panel/actions'
import { submitQuestion } from '@/assistant/panel/answerQuestion'
import { conversation, editQuestion, forgetConversation } from '@/assistant/panel/conversation'
import { followPanel } from '@/assistant/panel/followPanel'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { cancelFocusTimer, focusTimerStore, startFocusTimer } from '@/assistant/timers/focusTimer'
import { timersStore } from '@/assistant/timers/namedTimers'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { setGuestMode } from '@/core/account/guestMode'
import { closePromptDialog, openPromptDialog } from '@/core/ask/prompt'
import { useSession } from '@/core/session/sessionStore'

const ME = 'anna@kavinta.test'
const panel = assistantPanelStore.getState
const said = () => conversation.getState()
const labels = () => said().buttons.map(({ label }) => label)

function ask(question: string): void {
  editQuestion(question)
  submitQuestion()
}
const answerTo = async (question: string) => {
  ask(question)
  await vi.waitFor(() => expect(said().answer?.pending).toBeFalsy())
  return said().answer?.text
}
const press = (label: string) =>
  said()
    .buttons.find((button) => button.label === label)!
    .run()

let stop: () => void
beforeEach(() => {
  useSession.setState({
    jid: `${ME}/phone`,
    conn: 'online',
    contacts: [
      { jid: 'masha@kavinta.test', name: 'Маша' },
      { jid: 'ivan@kavinta.test', name: 'Иван' },
      { jid: 'masha-room@groups.kavinta.test', name: 'Маша и все', kind: 'group' },
    ],
  })
  stop = followPanel()
  panel().show('ask')
})
afterEach(() => {
  stop()
  closePromptDialog()
  panel().hide()
  forgetConversation()
  closeNoteDraft()
  cancelFocusTimer()
  timersStore.setState({ timers: [], available: false })
  useSession.getState().reset()
})

describe('a broken line', () => {
  test('takes nothing away, another account takes all', () => {
    ask('который час')
    editQuestion('найди за')
    openNoteDraft({ title: 'Дела', body: '', handsFree: false })
    startFocusTimer(5)
    useSession.setState({ jid: ME, conn: 'reconnecting' })
    useSession.setState({ jid: `${ME}/another`, conn: 'online' })
    expect(said()).toMatchObject({ question: 'найди за', turn: { question: 'который час' } })
    expect(noteDraftStore.getState().draft?.title).toBe('Дела')
    expect(focusTimerStore.getState().timer.kind).toBe('running')
    useSession.setState({ jid: 'carol@kavinta.test' })
    expect(said()).toMatchObject({ question: '', turn: null, history: [] })
    expect(noteDraftStore.getState().draft).toBeNull()
    expect(focusTimerStore.getState().timer.kind).toBe('idle')
    useSession.setState({ jid: ME })
    expect(noteDraftStore.getState().draft?.title).toBe('Дела')
  })
})

describe('a note form', () => {
  test('is there again after a reload, whole', () => {
    const body = `Раз, ${'два '.repeat(5500)}три`
    openNoteDraft({ title: 'Дела', body: '', handsFree: true })
    changeNoteDraft(noteDraftStore.getState().draft!.id, { body })
    flushChatDrafts()
    stop()
    noteDraftStore.setState({ draft: null })
    resetChatDraftCache()
    stop = followPanel()
    expect(noteDraftStore.getState().draft).toMatchObject({ title: 'Дела', body, handsFree: false })
    closeNoteDraft()
    restoreNoteDraft()
    expect(noteDraftStore.getState().draft).toBeNull()
  })

  test('with a text outlives the panel, questions and text prompts', async () => {
    ask('создай заметку Дела')
    panel().hide()
    panel().show()
    await answerTo('который час')
    openPromptDialog({ title: 'Правка', onSubmit() {} })
    expect(panel().open).toBe(false)
    closePromptDialog()
    panel().show()
    expect(noteDraftStore.getState().draft?.title).toBe('Дела')
    expect(await answerTo('создай заметку Покупки')).toBe('Сначала сохраните или закройте черновик.')
    assistantPanelStore.setState({ voiceDraft: 'новая заметка' })
    expect(said().question).toBe('новая заметка')
    expect(noteDraftStore.getState().draft?.title).toBe('Дела')
  })

  test('without one goes with the next question', async () => {
    ask('новая заметка')
    expect(noteDraftStore.getState().draft).not.toBeNull()
    await answerTo('который час')
    expect(noteDraftStore.getState().draft).toBeNull()
  })

  test('opens at a spoken command; others only fill the field', () => {
    assistantPanelStore.setState({ open: true, tab: 'ask', voiceDraft: 'создай заметку дела' })
    expect(said().turn?.question).toBe('создай заметку дела')
    expect(noteDraftStore.getState().draft).toMatchObject({ title: 'дела', handsFree: false })
    noteDraftStore.setState({ draft: null })
    assistantPanelStore.setState({ voiceDraft: 'который час' })
    expect(said()).toMatchObject({ question: 'который час', answer: null })
    expect(panel().voiceDraft).toBe('')
  })
})

test('the last fifteen turns stay', async () => {
  for (let n = 0; n <= 16; n++) ask(`вопрос ${n}`)
  expect(said().history.map(({ question }) => question)).toEqual(
    Array.from({ length: 15 }, (_, n) => `вопрос ${n + 1}`),
  )
})

describe('what still runs', () => {
  test('is dropped once the next question is typed', async () => {
    ask('найди чат Маша')
    expect(said().answer?.text).toBe('Ищу совпадения…')
    editQuestion('к')
    expect(said().answer).toBeNull()
    await new Promise((resolve) => setTimeout(resolve, 50))
    expect(said().answer).toBeNull()
  })

  test('or the panel closes: the question stays without an answer', async () => {
    ask('меня не слышно')
    expect(said().answer?.text).toBe('Проверяю доступные сведения…')
    panel().hide()
    panel().show()
    expect(said()).toMatchObject({ answer: null, turn: { question: 'меня не слышно' } })
  })

  test("nor does a timer's button work then", async () => {
    await answerTo('таймер чай на 5 минут')
    expect(labels()).toEqual(['Запустить · 5 мин'])
    editQuestion('к')
    expect(said().buttons[0]?.disabled).toBe(true)
    press('Запустить · 5 мин')
    expect(said().answer?.text).toBe('Таймер «чай» на 5 мин?')
  })
})

test.each([
  ['найди чат Маши', 'Диалоги', ['Маша']],
  ['найди чат Ивана', 'Диалоги', ['Иван']],
  ['найди чат маша', 'Диалоги', ['Маша', 'Маша и все']],
  ['найди группу маша', 'Диалоги', ['Маша и все']],
  ['найди чат Пётр', 'В списке диалогов совпадений нет.', []],
  ['найди заметку про рыбалку', 'Заметки не найдены.', []],
  ['найди каюту Кухня', 'Откройте Шаттл и дождитесь списка кают.', []],
  ['открой настройки телефона', 'Могу открыть нужный раздел.', ['Телефон']],
  ['фокус на 45 минут', 'Начать таймер фокуса?', ['Начать · 45 мин']],
  ['сколько осталось до перерыва', 'Таймер фокуса сейчас не запущен.', []],
  ['поставь таймер', 'Таймеры недоступны на этом устройстве.', []],
])('«%s»: %s', async (question, text, buttons) => {
  expect(await answerTo(question)).toBe(text)
  expect(labels()).toEqual(buttons)
})

test('a message that is made of a note waits for whoever closes the panel, until the next question', () => {
  ask('подготовь черновик')
  panel().hide()
  panel().show()
  expect(said().draftTask).not.toBeNull()
  ask('что ты умеешь')
  expect(said().draftTask).toBeNull()
})

test('a cabin can only be looked for while online', async () => {
  useCabinSnapshot.setState({ loaded: true })
  expect(await answerTo('найди каюту Кухня')).toBe('Каюта не найдена.')
  useSession.setState({ conn: 'offline' })
  expect(await answerTo('найди каюту Кухня')).toBe('Дождитесь подключения, чтобы найти каюту.')
  useCabinSnapshot.setState({ loaded: false })
})

test('"таймер" without a name means the focus timer while no other one runs', async () => {
  startFocusTimer(25)
  const due = { id: '1', name: 'чай', kind: 'due', deadline: 1 } as const
  timersStore.setState({ timers: [due], available: true })
  expect(await answerTo('статус таймера')).toMatch(/^До перерыва 2[45]:/u)
  timersStore.setState({ timers: [{ id: '2', name: '', kind: 'paused', remainingMs: 90_000 }], available: true })
  expect(await answerTo('статус таймера')).toBe('Таймер · Пауза · 1:30')
})

test('a place that this device lacks refuses when it is pressed', async () => {
  window.tremzorchat = { platform: 'win32' }
  await answerTo('открой настройки телефона')
  const [{ phrase } = {}] = said().buttons
  press('Телефон')
  expect(said().answer?.text).toBe('Раздел «Телефон» доступен в мобильном интерфейсе.')
  teachPhrase(phrase!, ME)
  expect(said().answer?.text).toBe('Это действие сейчас недоступно.')
  delete window.tremzorchat
})

test('who is signed out hears what needs an account', async () => {
  useSession.getState().reset()
  const answers = []
  for (const question of ['найди чат Маша', 'запомни код', 'открой карту', 'проверь связь', 'открой vpn'])
    answers.push(await answerTo(question))
  press('VPN')
  expect([...answers, said().answer?.text]).toEqual([
    'Войдите в аккаунт, чтобы начать поиск.',
    'Войдите в аккаунт, чтобы воспользоваться этой командой.',
    'Войдите в аккаунт, чтобы открыть карту.',
    'Войдите в аккаунт, чтобы проверить связь с сервером сообщений.',
    'Могу открыть нужный раздел.',
    'Войдите в аккаунт, чтобы открыть раздел.',
  ])
  expect(panel().open).toBe(true)
})

test('a new note opens for guests; the login screen can only tell where it is', () => {
  useSession.getState().reset()
  openItem('note', 'a', null)
  expect(said().answer?.text).toMatch(/^Заметка сохранена на этом устройстве/u)
  expect(panel().open).toBe(true)
  setGuestMode(true)
  openItem('note', 'a', null)
  expect(panel().open).toBe(false)
  setGuestMode(false)
})
