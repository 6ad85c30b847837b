import type { AssistantTarget } from '@/assistant/help/troubleAnswers'
import { cabinHelpText } from '@/cabins/cabinHelpText'

export interface HelpTopic {
  title: string
  /** Stems, in lower case. What begins with a space must begin a word. */
  keywords: readonly string[]
  answer: string
  /** Once a relay connects the account with Telegram. */
  relayAnswer?: string
  target: AssistantTarget
  /** No place for jokes. */
  factual?: true
  /** About one thing that people do in a chat, where the first topic is about all of them. */
  everyday?: true
}

const words = (text: string) => text.split(', ')

const PASSPORT =
  'В паспорте – ваше имя, фото, адрес и уровень аватара. Он открывается кнопкой «Паспорт» среди разделов.'
const SHOP = 'В «Шопе» – подписки и цифровые услуги с ценами. Заказ и оплата – в Telegram.'

/** In this order: where two fit equally, the earlier one answers. */
export const helpTopics: readonly HelpTopic[] = [
  {
    title: 'Чаты и звонки',
    keywords: words('чат, сообщен, переписк, звон, видео, групп, файл, фото, голосов'),
    answer:
      'В чатах вы переписываетесь с людьми и группами. Чтобы позвонить, откройте чат и нажмите трубку вверху. Камеру и показ экрана можно включить во время звонка.',
    target: { kind: 'screen', screen: 'chats' },
  },
  {
    title: 'Шаттл: голосовые каюты',
    keywords: words(
      'шаттл, кают, комнат, голос, микрофон, разговор, войти в кают, войти в голос, войти в разговор, музык, вместе, канал, трек, диджей, tresic',
    ),
    answer: cabinHelpText,
    target: { kind: 'screen', screen: 'rooms' },
  },
  {
    title: 'Паспорт и Telegram',
    keywords: words('паспорт, профил, аккаунт, телеграм, telegram, привяз, id'),
    answer: `${PASSPORT} Привязать Telegram пока нельзя: сервер привязки не подключён.`,
    relayAnswer: `${PASSPORT} Там же можно привязать Telegram: тогда подписка, покупки и статистика из ботов появятся в приложении.`,
    target: { kind: 'screen', screen: 'passport' },
    factual: true,
  },
  {
    title: 'Сервисы и «Партнёр»',
    keywords: words('сервис, заработ, партн, реферал, ссылк, ctrl k, все разделы'),
    answer:
      'Все сервисы собраны в разделе «Сервисы»; на компьютере он открывается и сочетанием Ctrl+K. В «Партнёре» – условия программы и ваш доход, а выплаты оформляются в боте.',
    target: { kind: 'screen', screen: 'services' },
  },
  {
    title: 'VPN',
    keywords: words('vpn, впн, туннел, подписк, сервер, интернет, блокир'),
    answer:
      'В разделе – линии, сроки и цены. Заказ и оплата проходят в боте. Сам Tremzor туннель не включает: для подключения есть инструкция в боте.',
    target: { kind: 'screen', screen: 'vpn' },
    factual: true,
  },
  {
    title: 'Link – экран и файлы',
    keywords: words('link, линк, удалённ, удаленн, экран, помоч, рабочий стол, подключ, файл, монитор, pin, пин'),
    answer:
      'Чтобы помочь с компьютером, выберите в «Линке» его владельца и запросите доступ. Он примет запрос, выберет монитор и отдельно разрешит управление. Войти по номеру и PIN можно, только если владелец заранее это разрешил. Телефоном управлять нельзя. А просто показать свой экран можно в звонке – кнопкой с монитором.',
    target: { kind: 'screen', screen: 'link' },
    factual: true,
  },
  {
    title: 'Zozazud – заметки',
    keywords: words('zozazud, dodizo, замет, иде, связ, граф'),
    answer:
      'Заметки хранятся на этом устройстве. Свяжите их ссылками вида [[Название]] – кнопка «Граф» покажет карту связей.',
    target: { kind: 'screen', screen: 'zozazud' },
  },
  {
    title: 'Шоп',
    keywords: words('shop, шоп, магаз, купит, покуп, товар, подписк, гифт'),
    answer: SHOP,
    relayAnswer: `${SHOP} После привязки Telegram ваши покупки видны и здесь.`,
    target: { kind: 'screen', screen: 'shop' },
    factual: true,
  },
  {
    title: 'SOS – помощь',
    keywords: words('sos, сос, помощ, сломал, не работает, аудит, поддерж'),
    answer:
      'Поможем с телефоном, компьютером и сервисами, а компаниям – с аудитом. Выберите задачу: откроется Telegram с готовым текстом, а отправите его вы сами.',
    target: { kind: 'screen', screen: 'sos' },
    factual: true,
  },
  {
    title: 'Вид и шрифт',
    keywords: words(' тем, цвет, светл, букв, крупн, дизайн, оформлен, шрифт, вид, анимац, пастел, магия, металлик'),
    answer: 'Тема, шрифт и анимации меняются здесь, в «Настройках» ТРЕ, и в параметрах приложения, в разделе «Облик».',
    target: { kind: 'settings', section: 'look' },
  },
  {
    title: 'Шифрование',
    keywords: words('шифр,  ключ, omemo, безопас, приват'),
    answer:
      'Сообщения шифруются на устройствах участников, и прочесть их могут только они. Ключи и доверие к устройствам – в параметрах, в разделе «Шифрование».',
    target: { kind: 'settings', section: 'encryption' },
  },
  // Questions of everyday. Each has more stems for its question than the topics above, which would answer otherwise.
  {
    title: 'Чаты',
    keywords: words(
      'удал, удалить сообщ, удали сообщ, удалить чат, удали чат, удалить переп, удали переп, исправить, исправить сообщ, переслать, перешли, переимен, папк, архив, закреп, заблокировать, заблокировать ч, заблокируй ч, убрать сообщ, убери сообщ, стереть, сотри, отправила не т, отправил не т, не тому, из групп',
    ),
    answer:
      'Подержите палец на сообщении или на чате в списке, а на компьютере нажмите правой кнопкой мыши: в меню есть «Удалить», «Переслать», «Редактировать», «В архив» и всё остальное.',
    target: { kind: 'screen', screen: 'chats' },
    factual: true,
    everyday: true,
  },
  {
    title: 'Чаты',
    keywords: words('отправ, отправить фото, отправить файл, послать, послать фото, послать файл, пришл, скин, фотк'),
    answer: 'Откройте чат, нажмите скрепку у поля сообщения и выберите фото или файл.',
    target: { kind: 'screen', screen: 'chats' },
    factual: true,
    everyday: true,
  },
  {
    title: 'Чаты',
    keywords: words('добавить, добавь, создать, создать групп, новый контакт, стикер, наклейк'),
    answer:
      'Нажмите «…» над списком чатов: «Поиск контактов» добавит человека, «Создать канал или чат» – новую группу. Стикеры добавляются в самом чате, кнопкой со смайликом.',
    target: { kind: 'screen', screen: 'chats' },
    factual: true,
    everyday: true,
  },
  {
    title: 'Сервисы',
    keywords: words(
      ' где сейчас,  где сын,  где доч,  где дет,  где муж,  где мам,  где внук,  где внуч,  где реб,  где мой сын,  где мой муж,  где мой реб,  где моя доч,  где моя мам,  где мои дет,  где я, на карт, местополож, своё место, свое место',
    ),
    answer: 'Кто показывает своё место, виден на карте: «Сервисы» → «Карта». Там же вы показываете и скрываете своё.',
    target: { kind: 'screen', screen: 'services' },
    factual: true,
    everyday: true,
  },
  {
    title: 'Уведомления',
    keywords: words(
      'уведомл, громче, тише, громкост, рингтон, мелоди, нет звука, пропал звук, звук пропал, звук сообщ, отключи звук, отключить звук, выключить звук, выключи звук, убери звук, убрать звук, не приход, не слышу сообщ',
    ),
    answer:
      'Звук сообщений и звонков, их громкость – в параметрах, в разделе «Уведомления». Один чат можно заглушить в его меню: «Выключить уведомления».',
    target: { kind: 'settings', section: 'notifications' },
    factual: true,
    everyday: true,
  },
]

export const helpTopicsFor = (relay: boolean): readonly HelpTopic[] =>
  relay ? helpTopics.map((topic) => ({ ...topic, answer: topic.relayAnswer ?? topic.answer })) : helpTopics
