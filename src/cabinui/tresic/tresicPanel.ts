import { perAccountStore } from '@/core/account/perAccount'

/** Whether the music's panel is open in the cabin: its button and the bar of requests both open it. */
export const useTresicPanel = perAccountStore(() => ({ open: false }))

export const showTresicPanel = (open: boolean): void => useTresicPanel.setState({ open })
