/** In the order in which people are offered them. */
export const SERVICE_IDS = ['partner', 'vpn', 'link', 'zozazud', 'shop', 'sos'] as const
export type ServiceId = (typeof SERVICE_IDS)[number]

/** What the main window shows. */
export type ScreenId = 'chats' | 'rooms' | 'passport' | 'services' | ServiceId

export const isServiceId = (id: unknown): id is ServiceId => SERVICE_IDS.includes(id as ServiceId)

/** The sections of the settings. Each also has names by which the assistant opens it. */
export type SettingsSectionId =
  | 'general'
  | 'device'
  | 'look'
  | 'chats'
  | 'notifications'
  | 'encryption'
  | 'audio'
  | 'video'
  | 'geo'
  | 'account'
  | 'advanced'
  | 'logs'
