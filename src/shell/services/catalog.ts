import type { ComponentType } from 'react'
import { SERVICE_IDS, type ServiceId } from '@/core/screens'
import { serviceTitles } from '@/core/serviceTitles'
import type { IconName } from '@/look/icons/Icon'

interface ServiceEntry {
  icon: IconName
  /** On the desktop rail, in pixels. */
  iconSize: number
  /** Says in one line what it is for. */
  lead: string
  /** Says it once the passport relay is set up. */
  relayLead?: string
  /** Brings the page. */
  load: () => Promise<ComponentType>
}

/** The cabins open like a service. */
export const servicesCatalog: Record<ServiceId | 'rooms', ServiceEntry> = {
  partner: {
    icon: 'ingot',
    iconSize: 20,
    lead: 'Условия программы, ваш доход и статистика после привязки Паспорта.',
    load: async () => (await import('@/passport/partner/PartnerHub')).PartnerHub,
  },
  vpn: {
    icon: 'shield',
    iconSize: 19,
    lead: 'Линии, сроки и цены.',
    relayLead: 'Подписка, сроки и линии – ваш VPN из бота.',
    load: async () => (await import('@/passport/hub/HubPages')).VpnHub,
  },
  link: {
    icon: 'link',
    iconSize: 20,
    lead: 'Показ экрана, передача файлов и помощь с компьютером на расстоянии.',
    load: async () => (await import('@/link/hub/LinkHub')).LinkHub,
  },
  zozazud: {
    icon: 'notes',
    iconSize: 20,
    lead: 'Заметки и связи между ними.',
    load: async () => (await import('@/notes/screen/ZozazudScreen')).ZozazudScreen,
  },
  shop: {
    icon: 'bag',
    iconSize: 20,
    lead: 'Подписки и цифровые услуги.',
    load: async () => (await import('@/passport/hub/HubPages')).ShopHub,
  },
  sos: {
    icon: 'warning',
    iconSize: 20,
    lead: 'Выберите задачу – поможем компании или человеку.',
    load: async () => (await import('@/passport/hub/HubPages')).SosHub,
  },
  rooms: {
    icon: 'room',
    iconSize: 23,
    lead: 'Голосовые каюты семьи: тап – и вы в разговоре.',
    load: async () => (await import('@/shell/main/CabinsPlace')).CabinsPlace,
  },
}

const LISTED_SERVICES = SERVICE_IDS.filter((id) => id !== 'partner')

/** The buttons of the desktop rail. */
export const RAIL_SERVICES: readonly ServiceId[] = [...LISTED_SERVICES, 'partner']

export interface ServiceRow {
  id: ServiceId | 'rooms' | 'map'
  title: string
  icon: IconName
  lead: string
}

/** The rows of the services screen; the partner programme has a card above them. */
export function servicesList(relayConfigured = false): ServiceRow[] {
  const services = LISTED_SERVICES.map((id) => {
    const { icon, lead, relayLead } = servicesCatalog[id]
    return { id, title: serviceTitles[id].title, icon, lead: (relayConfigured && relayLead) || lead }
  })
  return [
    ...services,
    { id: 'rooms', title: serviceTitles.shuttle.title, ...servicesCatalog.rooms },
    { id: 'map', title: 'Карта', icon: 'globe', lead: 'Где сейчас семья – на одной карте.' },
  ]
}
