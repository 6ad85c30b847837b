import { FRAGMENT_URL, SUPPORT_CHAT_URL } from '@/core/deployment'

interface ShopPrice {
  currency: 'USD' | 'RUB'
  /** In cents or kopecks. */
  minor: number
}

export interface ShopProduct {
  id: string
  category: string
  title: string
  detail?: string
  /** Nothing: on request. */
  price?: ShopPrice
  /** What still has to be confirmed. */
  check?: 'stock' | 'terms'
}

export const SHOP_CATEGORIES = [
  { id: 'ai', title: 'Нейросети' },
  { id: 'vpn', title: 'VPN и прокси' },
  { id: 'video', title: 'Кино и видео' },
  { id: 'music', title: 'Музыка' },
  { id: 'other', title: 'Другие сервисы' },
] as const

const dollars = (minor: number): ShopPrice => ({ currency: 'USD', minor })
const roubles = (minor: number): ShopPrice => ({ currency: 'RUB', minor })

export const SHOP_CATALOGUE: readonly ShopProduct[] = [
  { id: 'lumora-max', category: 'ai', title: 'Lumora Max', detail: '1 месяц', price: dollars(21_125), check: 'stock' },
  { id: 'lumora-plus', category: 'ai', title: 'Lumora Plus', detail: '1 месяц', price: dollars(2500) },
  { id: 'orventa-pro', category: 'ai', title: 'Orventa Pro', price: dollars(2625) },
  { id: 'kistora', category: 'ai', title: 'Kistora', price: dollars(1375), check: 'terms' },
  { id: 'velmira-code', category: 'ai', title: 'Velmira Code', price: dollars(1250) },
  { id: 'pixanelle', category: 'ai', title: 'Pixanelle', price: dollars(625) },
  { id: 'slovarin', category: 'ai', title: 'Словарин', price: roubles(39_000) },
  { id: 'northvale', category: 'vpn', title: 'Northvale', detail: 'от 1 до 2 лет', price: roubles(8750) },
  { id: 'palisent', category: 'vpn', title: 'Palisent', detail: 'от 1 до 3 лет', price: roubles(12_500) },
  { id: 'tunneva', category: 'vpn', title: 'Tunneva', detail: '1 год', price: roubles(15_000) },
  { id: 'hidrosk', category: 'vpn', title: 'Hidrosk', detail: 'от 2 до 3 лет', price: roubles(17_500) },
  { id: 'marelune', category: 'vpn', title: 'Marelune', detail: '1 год', price: roubles(10_000), check: 'terms' },
  { id: 'quivara', category: 'vpn', title: 'Quivara', detail: 'от 1 до 2 лет', price: roubles(13_750) },
  { id: 'proxies', category: 'vpn', title: 'Прокси' },
  { id: 'kinovela-own', category: 'video', title: 'Kinovela', detail: 'свой аккаунт' },
  { id: 'kinovela-shared', category: 'video', title: 'Kinovela', detail: 'общий аккаунт', check: 'stock' },
  { id: 'serialto', category: 'video', title: 'Serialto' },
  { id: 'ekranix', category: 'video', title: 'Ekranix', check: 'terms' },
  { id: 'melorin', category: 'music', title: 'Melorin' },
  { id: 'tonavia', category: 'music', title: 'Tonavia' },
  { id: 'ritmelo', category: 'music', title: 'Ritmelo' },
  { id: 'zvukarta', category: 'music', title: 'Zvukarta' },
  { id: 'chatorra', category: 'other', title: 'Chatorra Plus' },
  { id: 'vitalune', category: 'other', title: 'Vitalune' },
  { id: 'lingvesta', category: 'other', title: 'Lingvesta' },
]

export const TELEGRAM_OFFERS = [
  {
    id: 'stars',
    label: 'TG STARS',
    title: 'Звёзды Telegram',
    description:
      'Пополнение от 50 звёзд. Доступное количество, цену и комиссию покажет Fragment после выбора получателя.',
    page: `${FRAGMENT_URL}/stars`,
    action: 'Открыть пополнение Stars',
  },
  {
    id: 'premium',
    label: 'TG PREMIUM',
    title: 'Telegram Premium',
    description: 'Выберите получателя и срок подписки на Fragment.',
    page: `${FRAGMENT_URL}/premium`,
    action: 'Открыть выбор Premium',
  },
  {
    id: 'boost',
    label: 'TG BOOST',
    title: 'Бусты для канала',
    description:
      'На Fragment выберите предоплату розыгрыша Premium. После оплаты администратор канала запускает розыгрыш в Telegram.',
    page: `${FRAGMENT_URL}/premium`,
    action: 'Открыть предоплату розыгрыша',
  },
] as const

const exact = new Intl.NumberFormat('ru-RU', { minimumFractionDigits: 2, maximumFractionDigits: 2 })
const whole = new Intl.NumberFormat('ru-RU', { maximumFractionDigits: 0 })

export const formatShopPrice = ({ currency, minor }: ShopPrice): string =>
  `${exact.format(minor / 100)} ${currency === 'USD' ? '$' : '₽'}`

export const rubleEstimate = ({ currency, minor }: ShopPrice, rubPerUsd: number): string | undefined =>
  currency === 'USD' ? `≈ ${whole.format((minor / 100) * rubPerUsd)} ₽` : undefined

/** The operator's chat with a question about the product. */
export function orderRequestLink({ title, detail, price }: ShopProduct): string {
  const name = [title, detail].filter(Boolean).join(' · ')
  const hint = price ? `\nОриентир в магазине: ${formatShopPrice(price)}.` : ''
  const text = `Зарня, привет! Подскажи, пожалуйста, наличие, срок и итоговую цену.\n${name}${hint}`
  return `${SUPPORT_CHAT_URL}?${new URLSearchParams({ text }).toString()}`
}

export function listProducts(category: string, search: string): ShopProduct[] {
  const query = search.trim().toLocaleLowerCase('ru')
  return SHOP_CATALOGUE.filter(
    (product) =>
      (category === 'all' || category === product.category) &&
      `${product.title} ${product.detail ?? ''}`.toLocaleLowerCase('ru').includes(query),
  )
}
