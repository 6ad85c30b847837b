/* What the main window loads when it is opened, or once the chats stand there, whichever comes first. */

export const loadAccountScreen = async () => (await import('@/shell/main/AccountScreen')).AccountScreen
export const loadTrustPane = async () => (await import('@/crypto/screens/OmemoTrustPane')).OmemoTrustPane
export const loadGpsLink = async () => (await import('@/media/map/GpsLinkOverlay')).GpsLinkOverlay
export const loadPeopleMap = async () => (await import('@/shell/main/PeopleMap')).PeopleMap

export const lateParts = [loadAccountScreen, loadTrustPane, loadGpsLink, loadPeopleMap]
