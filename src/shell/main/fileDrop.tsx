import { type DragEvent, useRef, useState } from 'react'
import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { addPendingAttachments, makePendingAttachment, type PendingAttachment } from '@/chat/drafts/pendingAttachments'
import { Button } from '@/look/controls/Button'
import { Dialog } from '@/look/dialogs/Dialog'

const attach = (files: readonly File[], mode: PendingAttachment['mode']) =>
  addPendingAttachments(files.map((file) => makePendingAttachment(file, file.name, mode)))

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')

/** Takes the files that are dropped on an element. Pictures and videos first wait for the choice of their size. */
export function useFileDrop() {
  const [over, setOver] = useState(false)
  const depth = useRef(0) // every element inside is entered and left too
  const enter = (step: 1 | -1) => (event: DragEvent) => {
    if (!carriesFiles(event)) return
    event.preventDefault()
    depth.current = Math.max(0, depth.current + step)
    setOver(depth.current > 0)
  }
  const zone = {
    onDragEnter: enter(1),
    onDragLeave: enter(-1),
    onDragOver(event: DragEvent) {
      if (!carriesFiles(event)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'copy'
    },
    onDrop(event: DragEvent) {
      if (!carriesFiles(event)) return
      event.preventDefault()
      event.stopPropagation()
      depth.current = 0
      setOver(false)
      const files = [...event.dataTransfer.files]
      if (files.some(({ type }) => /^(image|video)\//.test(type))) patchChatScreen({ droppedFiles: files })
      else attach(files, 'auto')
    },
  }
  return { over, zone }
}

const COUNTED = new Map([
  ['one', 'файл'],
  ['few', 'файла'],
])
const countFiles = (count: number) => `${count} ${COUNTED.get(new Intl.PluralRules('ru').select(count)) ?? 'файлов'}`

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
      <p>{files.length === 1 ? files[0]!.name : countFiles(files.length)}</p>
    </Dialog>
  )
}
