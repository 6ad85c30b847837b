import { loadAhead } from '@/look/controls/Late'

/* What the main window loads when it is opened, or once the chats stand there, whichever comes first. */

export const loadPassport = async () => (await import('@/passport/card/PassportScreen')).PassportScreen
export const loadServices = async () => (await import('@/shell/services/ServicesScreen')).ServicesScreen
export const loadServiceView = async () => (await import('@/shell/services/ServiceView')).ServiceView
export const loadSettings = async () => (await import('@/settings/dialog/SettingsDialog')).SettingsDialog
export const loadGpsLink = async () => (await import('@/media/map/GpsLinkOverlay')).GpsLinkOverlay
export const loadPeopleMap = async () => (await import('@/shell/main/PeopleMap')).PeopleMap

/** Brings each of them ahead. */
export const latePartsAhead = [
  () => loadAhead(loadPassport),
  () => loadAhead(loadServices),
  () => loadAhead(loadServiceView),
  () => loadAhead(loadSettings),
  () => loadAhead(loadGpsLink),
  () => loadAhead(loadPeopleMap),
]
