import { CabinCallBar } from '@/cabinui/bar/CabinCallBar'
import { CabinRow } from '@/cabinui/section/CabinRow'
import '@/cabinui/section/section.css'
import type { CabinRow as Cabin } from '@/cabins/list/cabinListSnapshot'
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

/** The list of cabins, and the bar of the one that `Cabins` opens. */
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
