import { useState } from 'react'
import { SUPPORT_CHAT_URL } from '@/core/deployment'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { SearchField } from '@/look/controls/SearchField'
import { Tabs } from '@/look/controls/Tabs'
import { HubPage } from '@/passport/hub/HubPage'
import { openHubLink } from '@/passport/hub/openHubLink'
import {
  filterSosTopics,
  SOS_COMPANY_DIRECTIONS,
  SOS_COMPANY_TOPICS,
  SOS_PEOPLE_DIRECTIONS,
  SOS_PEOPLE_TOPICS,
} from '@/passport/hub/sosTopics'

const SIDES = {
  company: {
    lead: 'Аудит и помощь компаниям. Цена под задачу.',
    search: 'Найти услугу',
    placeholder: 'Утечка, серверы, экономика…',
    directions: SOS_COMPANY_DIRECTIONS as readonly string[],
    topics: SOS_COMPANY_TOPICS,
    anything: 'помощь компании',
  },
  people: {
    lead: 'Помощь с телефоном, интернетом и сервисами.',
    search: 'Найти вопрос',
    placeholder: 'Звук, Wi-Fi, фото…',
    directions: SOS_PEOPLE_DIRECTIONS as readonly string[],
    topics: SOS_PEOPLE_TOPICS,
    anything: 'помощь человеку',
  },
}
type Side = keyof typeof SIDES
const TABS = [
  { id: 'company', label: 'Компаниям' },
  { id: 'people', label: 'Людям' },
] as const

const listed = ([, ...directions]: readonly string[]) => directions.join(', ').toLocaleLowerCase('ru')

interface Shown {
  side: Side
  /** What was looked for on the other side. */
  asked: string
}

function Catalogue({ side, asked, onOther }: Shown & { onOther: (next: Shown) => void }) {
  const { directions, topics, search: label, placeholder, anything } = SIDES[side]
  const [direction, setDirection] = useState(directions[0]!)
  const [search, setSearch] = useState(asked)
  const [chosen, setChosen] = useState('')
  const rows = filterSosTopics(topics, direction, search)
  const other = TABS.find(({ id }) => id !== side)!
  const { topics: others, directions: theirs } = SIDES[other.id]
  const elsewhere = rows.length === 0 ? filterSosTopics(others, theirs[0]!, search).length : 0
  const request = `Нужна помощь: ${chosen || anything}`
  return (
    <div className="hub-stack">
      <SearchField label={label} placeholder={placeholder} value={search} onChange={setSearch} />
      <div className="ui-buttons" role="group" aria-label="Направления">
        {directions.map((one) => (
          <Chip key={one} selected={one === direction} onClick={() => setDirection(one)}>
            {one}
          </Chip>
        ))}
      </div>
      {elsewhere > 0 && (
        <Button
          onClick={() => onOther({ side: other.id, asked: search })}
        >{`Есть во вкладке «${other.label}»: ${elsewhere}`}</Button>
      )}
      {rows.length === 0 && elsewhere === 0 && <p>Ничего не нашлось – опишите задачу своими словами ниже.</p>}
      <div className="hub-offers">
        {rows.map(({ title, category, description, result }) => (
          <button
            key={title}
            type="button"
            className="hub-task"
            aria-pressed={title === chosen}
            onClick={() => setChosen(title)}
          >
            <small>{category}</small>
            <b>{title}</b>
            <span>{description}</span>
            {result && <span>Результат: {result}</span>}
          </button>
        ))}
      </div>
      <div className="hub-request">
        <span>{chosen ? `Запрос: ${chosen}` : 'Выберите задачу'}</span>
        <Button
          kind="filled"
          icon="telegram"
          onClick={() => openHubLink('sos', `${SUPPORT_CHAT_URL}?text=${encodeURIComponent(request)}`)}
        >
          Написать помощнику
        </Button>
      </div>
    </div>
  )
}

/** Help with technical trouble: a task is chosen here, and a person answers in Telegram. */
export function SosHub() {
  const [{ side, asked }, setShown] = useState<Shown>({ side: 'company', asked: '' })
  return (
    <HubPage>
      <p className="hub-lead">
        {SIDES[side].lead}
        <HelpPopover title="Как работает SOS" support>
          <p>
            Выберите задачу – откроется Telegram помощника с готовым текстом. Отправите его вы сами. Компаниям:{' '}
            {listed(SOS_COMPANY_DIRECTIONS)}. Людям: {listed(SOS_PEOPLE_DIRECTIONS)}.
          </p>
        </HelpPopover>
      </p>
      <Tabs label="Кому нужна помощь" tabs={TABS} value={side} onChange={(next) => setShown({ side: next, asked: '' })}>
        <Catalogue key={side} side={side} asked={asked} onOther={setShown} />
      </Tabs>
    </HubPage>
  )
}
