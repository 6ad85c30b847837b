/** What the space offers besides chats, by its Russian title and its English name. */
export const serviceTitles = {
  shuttle: { title: 'Шаттл', english: 'SHUTTLE' },
  vpn: { title: 'ВПН', english: 'VPN' },
  link: { title: 'Линк', english: 'LINK' },
  zozazud: { title: 'Dodizo', english: 'ZOZAZUD' },
  shop: { title: 'Шоп', english: 'SHOP' },
  sos: { title: 'СОС', english: 'SOS' },
  bay: { title: 'Бэй', english: 'BAY' },
  partner: { title: 'Партнёр', english: 'PARTNER' },
} as const

export type ServiceArea = keyof typeof serviceTitles
