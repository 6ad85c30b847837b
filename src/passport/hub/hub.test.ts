import { afterEach, expect, it, vi } from 'vitest'
import { listProducts, orderRequestLink, rubleEstimate, SHOP_CATALOGUE } from '@/passport/hub/shopCatalogue'
import { parseUsdtRates } from '@/passport/hub/shopRate'
import { filterSosTopics, SOS_COMPANY_TOPICS, SOS_PEOPLE_TOPICS } from '@/passport/hub/sosTopics'
import { VPN_PERIODS, VPN_TARIFFS, vpnPrice } from '@/passport/hub/vpnPrices'

afterEach(() => vi.unstubAllGlobals())

it('what the subscription costs, for each tariff and period', () => {
  const prices = VPN_TARIFFS.map(({ monthlyRub }) =>
    VPN_PERIODS.map(({ months, discount }) => Object.values(vpnPrice(monthlyRub, months, discount)).join(' ')),
  )
  expect(prices).toEqual([
    ['91 91', '254 85', '464 77', '732 61'],
    ['271 271', '756 252', '1382 230', '2179 182'],
    ['641 641', '1788 596', '3269 545', '5154 430'],
    ['2931 2931', '8177 2726', '14948 2491', '23565 1964'],
  ])
})

it('the catalogues name each task once, and find it by any of its words', () => {
  for (const topics of [SOS_COMPANY_TOPICS, SOS_PEOPLE_TOPICS])
    expect(new Set(topics.map(({ title }) => title)).size).toBe(25)
  expect(filterSosTopics(SOS_COMPANY_TOPICS, 'Все услуги', ' УТЕКЛО ')).toHaveLength(1)
  expect(filterSosTopics(SOS_COMPANY_TOPICS, 'Инциденты', '')).toHaveLength(4)
  expect(filterSosTopics(SOS_PEOPLE_TOPICS, 'Сервисы', '')).toHaveLength(7)
})

it('a product is asked for by its name and price', () => {
  expect(new Set(SHOP_CATALOGUE.map(({ id }) => id)).size).toBe(25)
  expect(listProducts('video', 'общий')).toHaveLength(1)
  const [first] = SHOP_CATALOGUE
  const text = new URL(orderRequestLink(first!)).searchParams.get('text')
  expect(text).toBe(
    'Зарня, привет! Подскажи, пожалуйста, наличие, срок и итоговую цену.\nLumora Max · 1 месяц\nОриентир в магазине: 211,25 $.',
  )
  expect(rubleEstimate(first!.price!, 100)?.replaceAll('\u00A0', ' ')).toBe('≈ 21 125 ₽')
})

const rates = (RUB: unknown, USD: unknown = '1.00', currency = 'USDT') => ({ data: { currency, rates: { RUB, USD } } })

it.each([
  [rates('100.00'), 100],
  [rates('90', '0.9'), 100],
  [rates(100), undefined],
  [rates('1e2'), undefined],
  [rates('100', '0'), undefined],
  [rates('100', '1', 'BTC'), undefined],
  [{ data: null }, undefined],
  [null, undefined],
])('a rate from %j', (response, rate) => {
  expect(parseUsdtRates(response)).toBe(rate)
})

it('an old rate is shown until a new one comes, and for two hours at most', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 0 })
  vi.resetModules()
  const { fetchShopRate } = await import('@/passport/hub/shopRate')
  const answer = vi.fn(() => Promise.resolve(Response.json(rates('100'))))
  vi.stubGlobal('fetch', answer)
  expect(await Promise.all([fetchShopRate(), fetchShopRate()])).toMatchObject([{ rubPerUsd: 100 }, { rubPerUsd: 100 }])
  expect(answer).toHaveBeenCalledTimes(1)
  vi.stubGlobal('fetch', () => Promise.resolve(new Response('', { status: 500 })))
  vi.setSystemTime(20 * 60_000)
  expect(await fetchShopRate()).toMatchObject({ receivedAt: 0 })
  vi.setSystemTime(120 * 60_000)
  expect(await fetchShopRate()).toBeUndefined()
  vi.useRealTimers()
})
