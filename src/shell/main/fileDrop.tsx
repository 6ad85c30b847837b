import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { addPendingAttachments, makePendingAttachment, type PendingAttachment } from '@/chat/drafts/pendingAttachments'
import { countOf } from '@/core/countOf'
import { Button } from '@/look/controls/Button'
import { Dialog } from '@/look/dialogs/Dialog'

const attach = (files: readonly File[], mode: PendingAttachment['mode']) =>
  addPendingAttachments(files.map((file) => makePendingAttachment(file, file.name, mode)))

/** Pictures and videos first wait for the choice of their size. */
export function takeDroppedFiles(files: readonly File[]): void {
  if (files.some(({ type }) => /^(image|video)\//.test(type))) patchChatScreen({ droppedFiles: [...files] })
  else attach(files, 'auto')
}

/** Asks whether dropped pictures may be made smaller. */
export function DroppedFiles() {
  const files = useChatScreen((screen) => screen.droppedFiles)
  if (!files) return null
  const close = () => patchChatScreen({ droppedFiles: null })
  const send = (mode: PendingAttachment['mode']) => () => {
    attach(files, mode)
    close()
  }
  return (
    <Dialog
      title="Отправить как"
      label="Как отправить файлы"
      onClose={close}
      actions={
        <>
          <Button onClick={close}>Отмена</Button>
          <Button onClick={send('file')}>Без сжатия</Button>
          <Button kind="filled" onClick={send('auto')}>
            Сжать
          </Button>
        </>
      }
    >
      <p>{files.length === 1 ? files[0]!.name : countOf(files.length, 'файл', 'файла', 'файлов')}</p>
    </Dialog>
  )
}
