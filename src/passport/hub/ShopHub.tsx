import { type ReactNode, useEffect, useState } from 'react'
import { SHOP_BOT_URL, SUPPORT_CHAT_URL } from '@/core/deployment'
import { Card } from '@/look/controls/Card'
import { Chip } from '@/look/controls/Chip'
import { SearchField } from '@/look/controls/SearchField'
import { usePassportSnapshot } from '@/passport/binding/usePassportBinding'
import { BotSummary } from '@/passport/hub/BotSummary'
import { HubPage } from '@/passport/hub/HubPage'
import {
  formatShopPrice,
  listProducts,
  orderRequestLink,
  rubleEstimate,
  SHOP_CATEGORIES,
  type ShopProduct,
  TELEGRAM_OFFERS,
} from '@/passport/hub/shopCatalogue'
import { currentShopRate, fetchShopRate, RATE_REUSE_MS, type ShopRate } from '@/passport/hub/shopRate'

const rateFormat = new Intl.NumberFormat('ru-RU', { maximumFractionDigits: 2 })
const timeFormat = new Intl.DateTimeFormat('ru-RU', { hour: '2-digit', minute: '2-digit' })
const CHECKS = { terms: 'Условия уточняются', stock: 'Наличие уточняется' }

const Outside = ({ href, label, children }: { href: string; label?: string; children: ReactNode }) => (
  <a className="hub-outside" href={href} target="_blank" rel="noreferrer" aria-label={label}>
    {children}
  </a>
)

/** The rate while the catalogue shows: renewed while somebody looks, and gone when it is too old. */
function useShopRate(): { rate: ShopRate | undefined; loading: boolean } {
  const [rate, setRate] = useState(currentShopRate)
  const [loading, setLoading] = useState(rate === undefined)
  useEffect(() => {
    let shown = true
    const refresh = async () => {
      if (document.hidden) return
      setRate(currentShopRate())
      const fresh = await fetchShopRate()
      if (!shown) return
      setRate(fresh)
      setLoading(false)
    }
    const onVisibility = () => void refresh()
    void refresh()
    const timer = setInterval(onVisibility, RATE_REUSE_MS)
    document.addEventListener('visibilitychange', onVisibility)
    return () => {
      shown = false
      clearInterval(timer)
      document.removeEventListener('visibilitychange', onVisibility)
    }
  }, [])
  useEffect(() => {
    if (!rate) return undefined
    const timer = setTimeout(() => setRate(currentShopRate()), Math.max(0, rate.expiresAt - Date.now()))
    return () => clearTimeout(timer)
  }, [rate])
  return { rate, loading }
}

function rateText(rate: ShopRate | undefined, loading: boolean): string {
  if (rate)
    return `≈ Рубли по курсу через USDT · 1 $ ≈ ${rateFormat.format(rate.rubPerUsd)} ₽ · ${timeFormat.format(rate.receivedAt)}`
  return loading ? 'Загружаем курс для расчёта в рублях…' : 'Курс временно недоступен. Цену в рублях подскажет Зарня.'
}

function Product({ product, rate }: { product: ShopProduct; rate: ShopRate | undefined }) {
  const { title, detail, price, check } = product
  const estimate = price && rate && rubleEstimate(price, rate.rubPerUsd)
  const action = check || !price ? 'Уточнить у Зарни' : 'Заказать у Зарни'
  return (
    <li className="hub-product">
      <div>
        <b>{title}</b>
        {detail && <span>{detail}</span>}
        {check && <small>{CHECKS[check]}</small>}
      </div>
      <div>
        <b>{price ? formatShopPrice(price) : 'По запросу'}</b>
        {estimate && <small>{estimate}</small>}
      </div>
      <Outside href={orderRequestLink(product)} label={[action, title, detail].filter(Boolean).join(' · ')}>
        {action}
      </Outside>
    </li>
  )
}

function ShopCatalogue() {
  const [category, setCategory] = useState('all')
  const [search, setSearch] = useState('')
  const { rate, loading } = useShopRate()
  const products = listProducts(category, search)
  return (
    <div className="hub-stack">
      <h2>Подписки и цифровые услуги</h2>
      <p>
        Заказ и оплата через Зарню. Она подтвердит наличие, срок и сумму в рублях.{' '}
        <Outside href={SUPPORT_CHAT_URL}>Написать Зарне</Outside>
      </p>
      <SearchField label="Поиск по магазину" placeholder="Найти подписку" value={search} onChange={setSearch} />
      <div className="ui-buttons" role="group" aria-label="Категории магазина">
        {[{ id: 'all', title: 'Все' }, ...SHOP_CATEGORIES].map(({ id, title }) => (
          <Chip key={id} selected={id === category} onClick={() => setCategory(id)}>
            {title}
          </Chip>
        ))}
      </div>
      {products.some(({ price }) => price?.currency === 'USD') && (
        <p className="hub-meta" role="status">
          {rateText(rate, loading)}
        </p>
      )}
      {SHOP_CATEGORIES.map(({ id, title }) => {
        const listed = products.filter((product) => product.category === id)
        return (
          listed.length > 0 && (
            <Card key={id} title={title}>
              <ul className="hub-list">
                {listed.map((product) => (
                  <Product key={product.id} product={product} rate={rate} />
                ))}
              </ul>
            </Card>
          )
        )
      })}
      {products.length === 0 && <p>По вашему запросу ничего не найдено.</p>}
      <Outside href={SHOP_BOT_URL}>Открыть бот магазина</Outside>
    </div>
  )
}

function TelegramOfferCard({ offer }: { offer: (typeof TELEGRAM_OFFERS)[number] }) {
  const { id, title, description, page, action } = offer
  return (
    <Card title={title} className="hub-offer">
      <p>{description}</p>
      {id === 'premium' && (
        <div className="ui-buttons" role="group" aria-label="Срок Premium">
          <span>6 месяцев</span>
          <span>1 год</span>
        </div>
      )}
      <Outside href={page}>{action}</Outside>
    </Card>
  )
}

/** Subscriptions that a person sells by hand, and Telegram's own services. */
export function ShopHub() {
  const [tab, setTab] = useState('catalogue')
  const record = usePassportSnapshot()?.services.get('shop')
  const offer = TELEGRAM_OFFERS.find(({ id }) => id === tab)
  return (
    <HubPage>
      <section className="hub-stack" aria-label="Каталог магазина">
        <div className="ui-buttons" role="group" aria-label="Разделы магазина">
          {[{ id: 'catalogue', label: 'Подписки' }, ...TELEGRAM_OFFERS].map(({ id, label }) => (
            <Chip key={id} selected={id === tab} onClick={() => setTab(id)}>
              {label}
            </Chip>
          ))}
        </div>
        {offer ? <TelegramOfferCard offer={offer} /> : <ShopCatalogue />}
      </section>
      {record && <BotSummary summary={record} />}
    </HubPage>
  )
}
