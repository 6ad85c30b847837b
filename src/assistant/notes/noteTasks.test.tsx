import { beginMessageDraft } from '@/assistant/notes/messageDraft'
import { act } from 'react'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DraftFromNoteTask } from '@/assistant/notes/DraftFromNoteTask'
import { chatsMeant, isGenitiveOfName } from '@/assistant/notes/findChats'
import { findNotes } from '@/assistant/notes/findNotes'
import { createNoteFromTre } from '@/assistant/notes/createNote'
import { changeNoteDraft, noteDraftStore, openNoteDraft } from '@/assistant/notes/noteDraft'
import { NoteDictationForm } from '@/assistant/notes/NoteDictationForm'
import { setRunningVoice, voiceStateStore } from '@/assistant/voice/voiceState'
import { announce } from '@/core/appBus'
import { useSession } from '@/core/session/sessionStore'
import { button, mount } from '@/look/testing/mount'
import { newNote } from '@/notes/store/noteChanges'
import { readCurrentVault, vaultKey, vaultWriterLocks } from '@/notes/store/vaultStore'

const ME = 'anna@kavinta.test'

test.each([
  ['Маша', 'Маши', true],
  ['Ольга', 'ольги', true],
  ['Анна', 'Анны', true],
  ['Мария', 'Марии', true],
  ['Андрей', 'Андрея', true],
  ['Игорь', 'Игоря', true],
  ['Иван', 'Ивана', true],
  ['Пётр', 'Петра', true],
  ['Иван', 'Иван', false],
  ['Иван П', 'Иван Па', false],
  ['Bob', 'Bobа', false],
])('%s, %s: %s', (name, query, same) => expect(isGenitiveOfName(name, query)).toBe(same))

test.each([
  ['позвони борису', ['Борис']],
  ['Позвони маме!', ['Мама']],
  ['напиши ане, что борис опоздает', ['Аня', 'anna']],
  ['открой чат с Сергеем', ['Сергей']],
  ['позвони тёте маше', ['Тётя Маша']],
  ['напишите артёму привет', ['Артём']],
  ['позвони в скорую', []],
  ['как позвонить борису', []],
])('«%s»', (question, meant) => {
  const names = ['Аня', 'Борис', 'Мама', 'anna', 'Тётя Маша', 'Артём', 'Сергей']
  const chats = names.map((name) => ({ jid: name, name }))
  expect(chatsMeant(chats, question).map(({ name }) => name)).toEqual(meant)
})

test('notes are found in the case in which one speaks of them', () => {
  const notes = ['Рыбалка', '__proto__', 'Неделя'].map((title, n) => ({ ...newNote(n), title, body: '' }))
  const titles = (query: string) => findNotes(notes, query).hits.map(({ title }) => title)
  expect(titles('«рыбалку»')).toEqual(['Рыбалка'])
  expect(titles('неделю')).toEqual(['Неделя'])
  expect(titles('__proto__')).toEqual(['__proto__'])
  expect(titles(' «» ')).toEqual([])
  expect(findNotes(notes, 'path:дела').error).toBeTruthy()
})

describe('a new note', () => {
  beforeEach(() => {
    localStorage.clear()
    const request = (name: string, _options: LockOptions, work: LockGrantedCallback<unknown>) =>
      Promise.resolve(work({ name, mode: 'exclusive' }))
    vi.spyOn(navigator, 'locks', 'get').mockReturnValue({ request } as unknown as LockManager)
    useSession.setState({ jid: `${ME}/phone` })
  })
  afterEach(() => {
    useSession.getState().reset()
    vi.restoreAllMocks()
  })
  const create = (title: string, body = '', isCurrent = () => true) => createNoteFromTre(ME, title, body, isCurrent)

  test('is saved once under its title', async () => {
    expect(await create(' Покупки ', ' молоко')).toHaveProperty('id')
    expect(readCurrentVault(ME).notes).toMatchObject([{ title: 'Покупки', body: ' молоко' }])
    expect(await create('покупки')).toEqual({ error: 'Такое название уже есть. Уточните название.' })
  })

  test.each([
    ['a[b', '', 'Укажите название заметки без квадратных скобок.'],
    ['  ', '', 'Укажите название заметки без квадратных скобок.'],
    ['Дела', 'x'.repeat(24_001), 'Текст заметки слишком длинный.'],
  ])('refuses «%s»', async (title, body, error) => expect(await create(title, body)).toEqual({ error }))

  test('belongs to the account that wrote it, also when that leaves meanwhile', async () => {
    const saving = create('Дела')
    useSession.setState({ jid: 'carol@kavinta.test' })
    expect(await saving).toEqual({ error: 'Откройте черновик в текущем аккаунте.' })
    expect(readCurrentVault(ME).notes).toEqual([])
  })

  test('waits while another window writes', async () => {
    vi.spyOn(vaultWriterLocks, 'acquire').mockResolvedValue({ status: 'busy' })
    expect(await create('Дела')).toEqual({ error: 'Dodizo открыт для записи в другом окне.' })
  })
})

test('a draft is what fits of its note, for one person, and of no note that changed since', async () => {
  localStorage.clear()
  const store = (body: string) => {
    const vault = { v: 1, notes: [{ ...newNote(1), title: 'Отпуск', body }], trash: [] }
    localStorage.setItem(vaultKey(ME), JSON.stringify(vault))
  }
  store('x'.repeat(5000))
  const contacts = [
    { jid: 'masha@kavinta.test', name: 'Маша' },
    { jid: 'room@groups.kavinta.test', name: 'Маши', kind: 'group' as const },
  ]
  useSession.setState({ jid: ME, contacts })
  beginMessageDraft('отпуск', 'Маши')
  const asked = { jid: ME, isCurrent: () => true, onClose() {}, onOpen() {} }
  let unmount = mount(<DraftFromNoteTask {...asked} />)
  await vi.waitFor(() => expect(button('Отпуск')).toBeDefined())
  expect(button('Маши')).toBeUndefined()
  act(() => button('Отпуск')!.click())
  act(() => button('Машаmasha@kavinta.test')!.click())
  expect(document.querySelector('textarea')!.value).toBe(`Отпуск\n\n${'x'.repeat(3992)}`)
  expect(document.body.textContent).toContain('В черновике первые 4000 символов.')
  unmount() // and back from another tab
  unmount = mount(<DraftFromNoteTask {...asked} />)
  store('другое')
  act(() => button('Открыть чат с черновиком')!.click())
  expect(document.body.textContent).toContain('Заметка изменилась. Выберите её заново.')
  unmount()
  useSession.getState().reset()
})

describe('a dictated note', () => {
  const draft = () => noteDraftStore.getState().draft!
  const Form = ({ save }: { save: (note: object) => Promise<string> }) => {
    const note = noteDraftStore((store) => store.draft)
    return (
      note && <NoteDictationForm key={note.id} draft={note} isCurrent={() => true} onSave={save} onClose={() => {}} />
    )
  }
  const say = (...texts: string[]) => {
    for (const text of texts) announce('tremzor-tre-note-dictated', text)
  }

  test('takes the place of an empty form, and goes on', async () => {
    openNoteDraft({ title: '', body: '', handsFree: false })
    const unmount = mount(<Form save={() => Promise.resolve('')} />)
    voiceStateStore.setState({ phase: 'command', mode: 'dictation' })
    const end = vi.fn()
    setRunningVoice({ end })
    act(() => openNoteDraft({ title: 'дела', body: '', handsFree: true }))
    await new Promise((resolve) => setTimeout(resolve, 5))
    expect(end).not.toHaveBeenCalled()
    say('молоко')
    expect(draft().body).toBe('молоко')
    unmount()
    await vi.waitFor(() => expect(end).toHaveBeenCalledOnce())
  })

  test('takes its title, then its text, and is saved by a word', async () => {
    openNoteDraft({ title: '', body: '', handsFree: true })
    voiceStateStore.setState({ phase: 'command', mode: 'dictation' })
    const end = vi.fn()
    setRunningVoice({ end })
    const save = vi.fn((_note: object) => Promise.resolve('Не вышло.'))
    const unmount = mount(<Form save={save} />)
    say('Название заметки: сохрани заметку.', 'текст заметки молоко', 'хлеб')
    expect(draft()).toMatchObject({ title: 'сохрани заметку', body: 'молоко хлеб' })
    changeNoteDraft(draft().id, { body: 'x'.repeat(23_999) })
    say('хлеб')
    expect(draft().body).toHaveLength(23_999)
    expect(end).toHaveBeenCalledOnce()
    say('Сохрани заметку!')
    expect(save).toHaveBeenCalledOnce()
    await vi.waitFor(() => expect(document.body.textContent).toContain('Не вышло.'))
    expect(draft().title).toBe('сохрани заметку')
    unmount()
  })
})
