import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CabinCallBar } from '@/cabinui/bar/CabinCallBar'
import { useCabinBar } from '@/cabinui/bar/barDoor'
import { CabinsScreen } from '@/cabinui/section/CabinsScreen'
import { cabinCounts } from '@/cabinui/section/CabinList'
import { summarizeNames } from '@/cabinui/section/CabinRow'
import { pinOf } from '@/cabinui/section/newCabinDraft'
import { useSharedLink } from '@/cabinui/section/useSharedLink'
import type { CabinRow } from '@/cabins/list/cabinListSnapshot'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { cabinSession } from '@/cabins/ports'
import { requestOpenScreen } from '@/chat/drafts/openScreenIntent'
import { announce } from '@/core/appBus'
import { useSession } from '@/core/session/sessionStore'
import { handleBackNavigation } from '@/core/window/backNavigation'
import { mount } from '@/look/testing/mount'
import { peekSharedLink, startShareIntake } from '@/media/share/shareIntake'

const cabin = (...inVoice: string[]) => ({ inVoice }) as unknown as CabinRow

test('cabins and voices are counted', () => {
  expect(cabinCounts([cabin('a', 'b')])).toBe('1 каюта · 2 в голосе')
  expect(cabinCounts(Array.from({ length: 112 }, () => cabin()))).toBe('112 кают · 0 в голосе')
  expect(summarizeNames([])).toBe('пусто')
  expect(summarizeNames(['1', '2', '3', '4', '5', '6', '7'])).toBe('1, 2, 3, 4 +3')
  expect(pinOf('12a345')).toBe('1234')
})

const ROOM = 'music-1@groups.kavinta.test'
const URL = 'https://songs.test/1'
let unmount = () => {}
let unplug = () => {}
beforeEach(() => {
  history.replaceState(null, '', `/?share_url=${encodeURIComponent(URL)}`)
  startShareIntake()
})
afterEach(() => {
  unmount()
  unplug()
})

function Shown({ room }: { room: string | null }) {
  const { link } = useSharedLink(room)
  return <output>{link?.url}</output>
}

test('a shared song waits until a cabin has it, and comes there once', async () => {
  const propose = vi.fn((_url: string, _title: string) => Promise.reject<void>(new Error('Проверяем участников каюты')))
  unplug = cabinSession.propose.connect(propose)
  unmount = mount(<Shown room={ROOM} />)
  await act(async () => {})
  expect(propose).toHaveBeenCalledExactlyOnceWith(URL, URL)
  expect(document.querySelector('output')!.textContent).toBe(URL)

  propose.mockResolvedValue(undefined)
  const confirm = () => announce('tremzor-room-recipients', { account: '', room: ROOM, recipients: [] })
  await act(async () => {
    confirm()
    confirm()
  })
  await act(async () => confirm())
  expect(propose).toHaveBeenCalledTimes(2)
  expect(document.querySelector('output')!.textContent).toBe('')
  expect(peekSharedLink()).toBeUndefined()
})

test('a cabin that somebody asked about is shown; steps back lead to the list and out of the section', async () => {
  const account = 'anna@kavinta.test'
  useSession.setState({ jid: account, conn: 'online' })
  const row = { jid: ROOM, name: 'Соната', inVoice: ['anna'], occupants: 3, here: false, joining: false }
  useCabinSnapshot.setState({ rows: [row], loaded: true })
  requestOpenScreen({ kind: 'cabin', id: ROOM, jid: account })
  const leave = vi.fn()
  unmount = mount(<CabinsScreen onBack={leave} onEnterCabin={() => {}} />)
  await act(async () => {})
  expect(document.body.textContent).toContain('Соната' + 'Участников: 3 · В голосе: 1')

  await act(handleBackNavigation)
  expect(document.querySelector('[aria-label="Каюты"]')!.textContent).toContain('Соната')
  expect(document.body.textContent).toContain('Нет связи – обновите список после подключения')
  expect(leave).not.toHaveBeenCalled()
  await act(handleBackNavigation)
  expect(leave).toHaveBeenCalledOnce()
})

test('the screen of a cabin ends with it: whoever enters it again finds the list', async () => {
  const open = async (current: string | null) => act(async () => useCabinSnapshot.setState({ current }))
  await open(ROOM)
  unmount = mount(<CabinsScreen onBack={() => {}} onEnterCabin={() => {}} />)
  const isShown = () => useCabinBar.getState().atCabin
  expect(isShown()).toBe(true)
  await open(null)
  await open(ROOM)
  expect(isShown()).toBe(false)
  await open(null)
})

test('what was written in a cabin stands at its row and at the open cabin until it is read, also after leaving', async () => {
  const { setOnline, addMessage, markRead } = useSession.getState()
  const row = { jid: ROOM, name: 'Соната', inVoice: [], occupants: 1, joining: false }
  const stayIn = (here: boolean) =>
    act(async () => useCabinSnapshot.setState({ rows: [{ ...row, here }], current: here ? ROOM : null }))
  const counts = () => Array.from(document.querySelectorAll('.ui-badge'), ({ textContent }) => textContent)
  setOnline('anna@kavinta.test/pc')
  await stayIn(false)
  unmount = mount(
    <>
      <CabinsScreen onBack={() => {}} onEnterCabin={() => {}} />
      <CabinCallBar onOpenCabin={() => {}} />
    </>,
  )
  await stayIn(true)
  const text = { id: '1', from: ROOM, to: ROOM, mucNick: 'Пётр', body: 'Садовая 5', ts: 1000, mine: false }
  await act(async () => void addMessage(text))
  expect(counts()).toEqual(['непрочитанных: 1', 'непрочитанных: 1'])
  await stayIn(false)
  expect(counts()).toEqual(['непрочитанных: 1'])
  await act(async () => markRead(ROOM))
  expect(counts()).toEqual([])
})
