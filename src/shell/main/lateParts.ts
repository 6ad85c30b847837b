/* What the main window loads when it is opened, or once the chats stand there, whichever comes first. */

export const loadAccountScreen = async () => (await import('@/shell/main/AccountScreen')).AccountScreen
export const loadTrustPane = async () => (await import('@/crypto/screens/OmemoTrustPane')).OmemoTrustPane
