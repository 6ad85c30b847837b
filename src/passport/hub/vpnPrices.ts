import { VPN_BOT_URL } from '@/core/deployment'

export const VPN_PERIODS = [
  { months: 1, discount: 0, label: '1 месяц', hint: 'без скидки' },
  { months: 3, discount: 0.07, label: '3 месяца', hint: '−7%' },
  { months: 6, discount: 0.15, label: '6 месяцев', hint: '−15%' },
  { months: 12, discount: 0.33, label: '12 месяцев', hint: '−33%' },
] as const

export const VPN_TARIFFS = [
  {
    id: 'vestorin',
    name: 'VESTORIN',
    titleRu: 'Эконом на одного',
    blurb: 'Основной пул маршрутов для повседневных задач.',
    devices: 2,
    monthlyRub: 91,
    trafficGbPerDay: 20,
    includesRouter: false,
  },
  {
    id: 'meridax',
    name: 'MERIDAX',
    titleRu: 'На пару',
    blurb: 'Отдельный пул маршрутов для двух человек.',
    devices: 5,
    monthlyRub: 271,
    trafficGbPerDay: 50,
    includesRouter: false,
  },
  {
    id: 'oskelvar',
    name: 'OSKELVAR',
    titleRu: 'Глава семьи',
    blurb: 'Пул маршрутов для семьи и задач с большим расходом трафика.',
    devices: 7,
    monthlyRub: 641,
    trafficGbPerDay: 145,
    includesRouter: false,
  },
  {
    id: 'peltaris',
    name: 'PELTARIS',
    titleRu: 'Мэр города',
    blurb: 'Одно подключение совместимого домашнего роутера и помощь с настройкой.',
    devices: 13,
    monthlyRub: 2931,
    trafficGbPerDay: 145,
    includesRouter: true,
  },
] as const

export const VPN_ROUTER_RUB = 1183

export function vpnPrice(monthly: number, months: number, discount: number): { total: number; perMonth: number } {
  // In whole hundredths: 0.85 of a price is no exact number.
  const total = Math.round((monthly * months * (100 - Math.round(discount * 100))) / 100)
  return { total, perMonth: Math.round(total / months) }
}

export const vpnBuyLink = (tariff: string, months: number): string => `${VPN_BOT_URL}?start=buy_${tariff}_${months}`
