import { cancelConfirm, useConfirmDialog } from '@/core/ask/confirm'
import { Button } from '../controls/Button'
import { Dialog } from './Dialog'

/** Shows the questions of `confirmAction`. The root frame renders it once. */
export function ConfirmationDialog() {
  const request = useConfirmDialog()
  if (!request) return null
  return (
    <Dialog
      title="Подтверждение"
      question
      onClose={cancelConfirm}
      actions={
        <>
          <Button autoFocus={!request.wanted} onClick={cancelConfirm}>
            Отмена
          </Button>
          <Button
            kind={request.danger ? 'danger' : 'filled'}
            autoFocus={request.wanted}
            onClick={() => request.answer(true)}
          >
            {request.acceptLabel}
          </Button>
        </>
      }
    >
      <p className="ui-dialog-message">{request.message}</p>
    </Dialog>
  )
}
