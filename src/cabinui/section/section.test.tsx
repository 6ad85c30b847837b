import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cabinCounts } from '@/cabinui/section/CabinList'
import { summarizeNames } from '@/cabinui/section/CabinRow'
import { pinOf } from '@/cabinui/section/newCabinDraft'
import { useSharedLink } from '@/cabinui/section/useSharedLink'
import type { CabinRow } from '@/cabins/list/cabinListSnapshot'
import { cabinSession } from '@/cabins/ports'
import { announce } from '@/core/appBus'
import { mount } from '@/look/testMount'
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
