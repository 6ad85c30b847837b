/* What the main window loads when it is opened, or once the chats stand there, whichever comes first. */

export const loadAccountScreen = async () => (await import('@/shell/main/AccountScreen')).AccountScreen
export const loadSettings = async () => (await import('@/settings/dialog/SettingsDialog')).SettingsDialog
export const loadGpsLink = async () => (await import('@/media/map/GpsLinkOverlay')).GpsLinkOverlay
export const loadPeopleMap = async () => (await import('@/shell/main/PeopleMap')).PeopleMap

export const lateParts = [loadAccountScreen, loadSettings, loadGpsLink, loadPeopleMap]
