import { CabinCallBar } from '@/cabinui/bar/CabinCallBar'
import { CabinRow } from '@/cabinui/section/CabinRow'
import '@/cabinui/section/section.css'
import type { CabinRow as Cabin } from '@/cabins/list/cabinListSnapshot'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { Card } from '@/look/controls/Card'

const EMPTY = { inVoice: [], occupants: 0, here: false, joining: false }
const ROWS: Cabin[] = [
  {
    ...EMPTY,
    jid: '1',
    name: 'Гостиная',
    here: true,
    inVoice: ['Анна', 'Борис', 'Вера'],
    playing: 'Полёт – Оркестр маяка',
  },
  { ...EMPTY, jid: '2', name: 'Экипаж', inVoice: ['Анна', 'Борис', 'Вера', 'Глеб', 'Дина', 'Егор', 'Жанна'] },
  { ...EMPTY, jid: '3', name: 'Мастерская', joining: true },
  { ...EMPTY, jid: '4', name: 'Каюта с таким длинным названием, что места ему не хватит ни на одном телефоне' },
]

useCabinSnapshot.setState({ rows: ROWS, current: '1', voice: 'on', micOn: false })

/** The list of cabins, and the bar of the open one. */
export const CabinSection = () => (
  <Card title="Каюты">
    <ul className="cabin-list">
      {ROWS.map((cabin) => (
        <li key={cabin.jid}>
          <CabinRow cabin={cabin} onOpen={() => {}} onMenu={() => {}} />
        </li>
      ))}
    </ul>
    <CabinCallBar onOpenCabin={() => {}} />
  </Card>
)
