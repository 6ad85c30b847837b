/*
 * Renders one long page of interface samples with fixed Russian texts and made-up values. The page
 * component holds no state and only sets the order: smaller cards go into a grid, wider sheets
 * follow below it. The sample sections defined further down keep their own useState values and
 * pass nothing to one another, so one card can be changed or moved without touching the rest. The
 * switches, tabs, slider and search box are controlled: the section holds the value, and the
 * control hands the next one back through onChange.
 */
import { useState } from 'react'
import { Badge } from '@/look/controls/Badge'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Chip } from '@/look/controls/Chip'
import { Choice } from '@/look/controls/Choice'
import { ColourField } from '@/look/controls/ColourField'
import { Disclosure } from '@/look/controls/Disclosure'
import { EmptyState } from '@/look/controls/EmptyState'
import { Facts } from '@/look/controls/Facts'
import { Field, Select, TextArea } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { Notice } from '@/look/controls/Notice'
import { PasswordField } from '@/look/controls/PasswordField'
import { Progress } from '@/look/controls/Progress'
import { CheckRow, Row } from '@/look/controls/Row'
import { SearchField } from '@/look/controls/SearchField'
import { SettingRow } from '@/look/controls/SettingRow'
import { Slider } from '@/look/controls/Slider'
import { Spinner } from '@/look/controls/Spinner'
import { CheckBox, Switch } from '@/look/controls/Switch'
import { Tabs } from '@/look/controls/Tabs'
import { Icon } from '@/look/icons/Icon'
import { LookControls } from '@/look/palettes/LookControls'
import { Assistant } from './Assistant'
import { Cabins } from './Cabins'
import { CabinSection } from './CabinSection'
import { CallPickers } from './CallPickers'
import { Calls } from './Calls'
import { Dancers } from './Dancers'
import { IconSheet } from './IconSheet'
import { Links } from './Links'
import { LookSwitch } from './LookSwitch'
import { Overlays } from './Overlays'
import { PassportStates } from './PassportStates'
import { PlanetSheet } from './PlanetSheet'
import { Scenes } from './Scenes'
import { Skies } from './Skies'
import { Splashes } from './Splashes'
import { Stages } from './Stages'

/**
 * The sections take no props, so moving one is a matter of moving its line. What stands inside
 * book-grid is laid out by that class, while Calls and the sheets after it are direct children of
 * main and lie outside the grid.
 */
export function Lookbook() {
  return (
    <main className="book">
      <h1>Оформление</h1>
      <LookSwitch />
      <div className="book-grid">
        <Buttons />
        <Overlays />
        <CallPickers />
        <CabinSection />
        <Fields />
        <Choices />
        <Lists />
        <States />
        <Assistant />
        <PassportStates />
        <Card title="Облик">
          <LookControls />
        </Card>
        <Splashes />
        <Type />
      </div>
      <Calls />
      <Cabins />
      <Links />
      <Dancers />
      <Scenes />
      <Skies />
      <Stages />
      <PlanetSheet />
      <IconSheet />
    </main>
  )
}

/**
 * Goes through the button looks line by line: the kinds with and without an icon, then busy and
 * disabled, then the small size, then the icon-only buttons. No button here has an onClick, so
 * pressing one changes nothing on the page. A prop written without a value, such as busy or
 * aria-pressed, is passed as true. The icon-only buttons carry a label, since they have no text of
 * their own to name them.
 */
function Buttons() {
  // The two live microphone buttons show a toggle from both sides: aria-pressed with off={false}
  // is the switched-on look, aria-pressed={false} with off is the switched-off one. Keep the two
  // props opposite when adding such a pair. The disabled microphone in the same line is a third
  // case and sets neither.
  return (
    <Card title="Кнопки">
      <div className="book-line">
        <Button kind="filled" icon="send">
          Отправить
        </Button>
        <Button icon="plus">Создать</Button>
        <Button kind="plain">Не сейчас</Button>
        <Button kind="danger" icon="trash">
          Удалить
        </Button>
      </div>
      <div className="book-line">
        <Button kind="filled" busy>
          Подключение…
        </Button>
        <Button kind="filled" disabled>
          Войти
        </Button>
        <Button disabled>Создать</Button>
      </div>
      <div className="book-line">
        <Button small kind="filled">
          Принять
        </Button>
        <Button small icon="refresh">
          Повторить
        </Button>
        <Button small kind="plain">
          Без сжатия
        </Button>
        <Button small kind="plain" aria-pressed>
          Корзина
        </Button>
        <Button small kind="danger">
          Удалить
        </Button>
      </div>
      <div className="book-line">
        <IconButton icon="phone" label="Позвонить" />
        <IconButton icon="video" label="Видеозвонок" aria-pressed />
        <IconButton icon="search" label="Поиск" />
        <IconButton icon="more" label="Ещё" />
        <IconButton icon="mic-off" label="Микрофон" disabled />
        <IconButton icon="phone-down" label="Завершить" danger />
        <IconButton icon="mic" label="Микрофон" aria-pressed off={false} />
        <IconButton icon="mic-off" label="Микрофон" aria-pressed={false} off />
        <IconButton icon="arrow-down" label="В конец" floating />
      </div>
    </Card>
  )
}

/**
 * Puts two ways of feeding a field side by side. The search text and the reveal flag live in state
 * here and come back through callbacks; the login, domain and note samples get at most a
 * defaultValue, so typing in them does not re-render this card. The domain sample has its error
 * text fixed, so the message stays whatever is typed.
 */
function Fields() {
  // Whether the password is readable is decided by this card, not by PasswordField: the field gets
  // the flag and asks for a change through onReveal. It starts as false.
  const [reveal, setReveal] = useState(false)
  // Starts with text in it, so the filled look of the search box is there at once; emptying the
  // box by hand shows the other look.
  const [search, setSearch] = useState('Иван')
  return (
    <Card title="Поля">
      <Field label="Логин" placeholder="ivan" />
      <PasswordField label="Пароль" defaultValue="секрет" reveal={reveal} onReveal={setReveal} />
      <Field label="Домен сервера" defaultValue="kavinta" error="Такого сервера нет" />
      <SearchField label="Поиск" value={search} onChange={setSearch} />
      <TextArea label="Заметка" placeholder="О чём вы думаете?" hint="Видите только вы" />
      <Select label="Микрофон">
        <option>Системный</option>
        <option>Гарнитура</option>
      </Select>
    </Card>
  )
}

/**
 * Several controls share one value here on purpose of comparison, so using one moves its
 * neighbours. The colour field is the exception: its value is a constant and its handler is empty,
 * so a picked colour is not kept by this card.
 */
function Choices() {
  // Drives two switches and the check box. The second switch shows the opposite and turns the
  // answer round again before storing it: with on = true it is unchecked, and switching it on
  // calls setOn(!true), which turns the first switch and the check box off. Both negations must
  // stay together, or the switch would not follow the click.
  const [on, setOn] = useState(true)
  // Shared by both Choice samples, so choosing 'light' in one selects it in the other as well. The
  // ids, not the labels, tie them together; 'off' is an option of the first sample alone.
  const [motion, setMotion] = useState('full')
  // Must hold one of the tab ids. The text under the tabs is picked by comparing with 'emoji', and
  // whatever other id comes gets the line about missing sets.
  const [tab, setTab] = useState('emoji')
  return (
    <Card title="Выбор">
      <Switch label="Звук при запуске" checked={on} onChange={setOn} />
      <SettingRow title="Проверка связи" hint="Сервер, шифрование, уведомления">
        <Button small>Проверить</Button>
      </SettingRow>
      <ColourField label="Основной" value="#d6ad60" onChange={() => {}} />
      <Switch
        label="Показывать набор текста"
        hint="Собеседник видит, что вы печатаете"
        checked={!on}
        onChange={(value) => setOn(!value)}
      />
      <CheckBox label="Удалить и у собеседника" checked={on} onChange={setOn} />
      <Choice
        label="Анимация"
        value={motion}
        onChange={setMotion}
        options={[
          { id: 'full', label: 'Полные' },
          { id: 'light', label: 'Лёгкие' },
          { id: 'off', label: 'Выкл.' },
        ]}
      />
      <Choice
        label="Кто может писать"
        value={motion}
        onChange={setMotion}
        options={[
          { id: 'full', label: 'Все', hint: 'Любой, кто знает адрес' },
          { id: 'light', label: 'Контакты', hint: 'Только люди из списка' },
        ]}
      />
      <div className="book-line">
        <Chip selected>Все</Chip>
        <Chip>
          Семья <Badge count={3} label="непрочитанных" />
        </Chip>
        <Chip>Работа</Chip>
      </div>
      <Tabs
        label="Наборы"
        value={tab}
        onChange={setTab}
        tabs={[
          { id: 'emoji', label: 'Эмодзи' },
          { id: 'stickers', label: 'Стикеры' },
        ]}
      >
        <p style={{ paddingTop: 12 }}>{tab === 'emoji' ? '🙂 🚀 🪐 ⭐' : 'Наборов пока нет'}</p>
      </Tabs>
    </Card>
  )
}

/**
 * Shows rows with different contents at their end: a badge, a muted badge, a button, a tick. The
 * second row joins a very long title, a long detail and the count 140, which makes it the one to
 * look at when the row layout changes. Below come the notices, with the tone left out once to show
 * the default, and a fact whose value is a long unbroken name.
 */
function Lists() {
  // Makes the tick row answer to clicks; the other rows have empty handlers or none.
  const [ticked, setTicked] = useState(true)
  return (
    <Card title="Строки">
      <div>
        <Row leading={<Icon name="contact" />} title="Анна Петрова" detail="была недавно" onClick={() => {}}>
          <Badge count={12} label="непрочитанных" />
        </Row>
        <Row
          leading={<Icon name="members" />}
          title="Экспедиция на край очень длинного названия группы"
          detail="Миша: завтра в девять у ворот, возьмите с собой термос"
          selected
          onClick={() => {}}
        >
          <Badge count={140} muted label="непрочитанных" />
        </Row>
        <Row leading={<Icon name="file" />} title="Смета.pdf" detail="1,2 МБ">
          <IconButton icon="download" label="Скачать" />
        </Row>
        <CheckRow leading={<Icon name="contact" />} title="Борис" label="Борис" checked={ticked} onChange={setTicked} />
      </div>
      <Notice>Новое устройство вошло в ваш аккаунт.</Notice>
      <Notice tone="warn" title="Нет соединения" action={<Button>Повторить</Button>}>
        Сообщения уйдут, когда сеть появится.
      </Notice>
      <Notice tone="error">Не удалось сохранить фото.</Notice>
      <Notice tone="ok">Копия сохранена.</Notice>
      <Facts
        rows={[
          ['Микрофон', 'Включён'],
          ['Шифр', 'TLS_AES_128_GCM_SHA256 / AEAD_AES_128_GCM'],
        ]}
      />
      <Disclosure icon="shield" title="Что нужно немногим">
        Здесь оно и лежит.
      </Disclosure>
    </Card>
  )
}

/**
 * Shows the two forms of Progress: with value={0.62} it has a known share, without a value it has
 * none to show. The detail text is a plain string and is not worked out from the value, so change
 * both together: 0.62 of 1.2 MB is about 0.74, written as 0,7.
 */
function States() {
  // A share between 0 and 1, the same range as the slider's min and max. With a step of 0.05 there
  // are twenty steps, and 0.6 is the twelfth.
  const [volume, setVolume] = useState(0.6)
  return (
    <Card title="Ожидание">
      <div className="book-line">
        <Spinner label="Загрузка" /> Входим…
      </div>
      <Progress label="Смета.pdf" value={0.62} detail="0,7 из 1,2 МБ" />
      <Progress label="Готовим копию" />
      <Slider label="Громкость" min={0} max={1} step={0.05} value={volume} onChange={setVolume} />
      <EmptyState icon="chat" title="Пока тихо" text="Добавьте человека по адресу, и здесь появится переписка.">
        <Button kind="filled" icon="plus">
          Добавить контакт
        </Button>
      </EmptyState>
    </Card>
  )
}

/**
 * Sets text samples in the type variables of the theme. The styles name variables rather than
 * sizes, so a change of the theme shows here without an edit; a variable that is not defined
 * leaves its paragraph with the inherited font. The paragraphs without a style show what the page
 * gives to plain text, code and links.
 */
function Type() {
  return (
    <Card title="Текст">
      <p style={{ font: 'var(--type-figures)' }}>21:47 · 1 250</p>
      <p style={{ font: 'var(--type-screen-title)' }}>Сервисы и паспорт</p>
      <p style={{ font: 'var(--type-title)' }}>Заголовок карточки</p>
      <p>Обычный текст: съешь же ещё этих мягких французских булок, да выпей чаю. Quick brown fox 0123456789</p>
      <p style={{ font: 'var(--type-secondary)', color: 'var(--paper-dim)' }}>Второстепенный текст под строкой</p>
      <p style={{ font: 'var(--type-hint)', color: 'var(--paper-mute)' }}>Подсказка, 12:04</p>
      <p>
        Путь <code>~/Документы/tremzor</code> и <a href="#type">ссылка</a>
      </p>
    </Card>
  )
}
