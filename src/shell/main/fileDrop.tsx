import { useEffect, useEffectEvent } from 'react'
import { patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { addComposerFiles } from '@/chat/composer/addFiles'
import type { PendingAttachment } from '@/chat/drafts/pendingAttachments'
import { requestComposerFocus } from '@/chat/text/chatEvents'
import { countOf } from '@/core/countOf'
import { isSendKey } from '@/core/settings/enterKey'
import { fieldInUse } from '@/core/window/writing'
import { Button } from '@/look/controls/Button'
import { Dialog } from '@/look/dialogs/Dialog'

/** One more press of Enter sends them, perhaps with some words. */
function attach(...files: Parameters<typeof addComposerFiles>): void {
  addComposerFiles(...files)
  requestComposerFocus()
}

/** Pictures and videos first wait for the choice of their size. */
export function takeDroppedFiles(chat: string, files: readonly File[]): void {
  if (!files.some(({ type }) => /^(image|video)\//.test(type))) return attach(chat, files)
  requestComposerFocus() // what he types meanwhile is their caption
  requestAnimationFrame(() => patchChatScreen({ droppedFiles: { chat, files } })) // once the field has the focus
}

/** Asks whether dropped pictures may be made smaller. */
export function DroppedFiles() {
  const dropped = useChatScreen((screen) => screen.droppedFiles)
  return dropped && <SizeQuestion {...dropped} />
}

function SizeQuestion({ chat, files }: { chat: string; files: readonly File[] }) {
  const close = () => patchChatScreen({ droppedFiles: null })
  const send = (mode: PendingAttachment['mode']) => () => {
    attach(chat, files, mode)
    close()
  }
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (!isSendKey(event) || event.target !== fieldInUse()) return
    event.preventDefault()
    event.stopPropagation() // the caption would leave without them
    send('auto')()
  })
  /** Whoever clicks into the field writes the caption. Elsewhere beside the question the files go. */
  const onPress = useEffectEvent(({ target, clientX, clientY }: PointerEvent) => {
    const place = fieldInUse()?.closest('form')?.getBoundingClientRect()
    if (!place || (target as Element).closest('[role="dialog"] *')) return
    if (clientX >= place.left && clientX < place.right && clientY >= place.top && clientY < place.bottom) send('auto')()
  })
  useEffect(() => {
    const listeners = new AbortController()
    const options = { capture: true, signal: listeners.signal }
    window.addEventListener('keydown', (event) => onKey(event), options)
    window.addEventListener('pointerdown', (event) => onPress(event), options)
    return () => listeners.abort()
  }, [])
  return (
    <Dialog
      unasked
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
