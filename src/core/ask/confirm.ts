import { observableStore } from '@/core/observableStore'
import { onAccountChange } from './accountWatch'

interface ConfirmRequest {
  message: string
  acceptLabel: string
  /** Something is destroyed, or can be read by others from then on. */
  danger: boolean
  /** He has just asked for that: Enter does it. */
  wanted: boolean
  answer: (accepted: boolean) => void
}

/** The yes/no question that is open now. */
export const useConfirmDialog = observableStore<ConfirmRequest | null>(() => null)

/** Asks before something that can't be undone. False at once while another question is open: they don't queue. */
export function confirmAction(
  message: string,
  acceptLabel = 'Подтвердить',
  { danger = false, wanted = false }: { danger?: boolean; wanted?: boolean } = {},
): Promise<boolean> {
  if (typeof document === 'undefined' || useConfirmDialog.getState()) return Promise.resolve(false)
  return new Promise((resolve) => {
    const request: ConfirmRequest = {
      message,
      acceptLabel,
      danger,
      wanted,
      answer(accepted) {
        if (useConfirmDialog.getState() !== request) return
        unwatch()
        useConfirmDialog.setState(null, true)
        resolve(accepted)
      },
    }
    const unwatch = onAccountChange(cancelConfirm)
    useConfirmDialog.setState(request, true)
  })
}

export const cancelConfirm = (): void => useConfirmDialog.getState()?.answer(false)
