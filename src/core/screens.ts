/** In the order in which people are offered them. */
export const SERVICE_IDS = ['partner', 'vpn', 'link', 'zozazud', 'shop', 'sos'] as const
export type ServiceId = (typeof SERVICE_IDS)[number]

/** What the main window shows. */
export type ScreenId = 'chats' | 'rooms' | 'passport' | 'services' | ServiceId

export const isServiceId = (id: unknown): id is ServiceId => SERVICE_IDS.includes(id as ServiceId)
