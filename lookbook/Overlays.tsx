/*
 * Opens what lies above a page: a popover, a dialog, a context menu, a prompt, a question and a
 * toast. The popover and the dialog share one state and so exclude each other, while the menu has
 * its own and can lie over the dialog. Prompts, questions and toasts are started by plain function
 * calls, and the two dialog components at the end of the card get no props from here.
 */
import { type MouseEvent, useRef, useState } from 'react'
import { confirmAction } from '@/core/ask/confirm'
import { openPromptDialog } from '@/core/ask/prompt'
import { showToast } from '@/core/notify/toast'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Field } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { Popover } from '@/look/controls/Popover'
import { ConfirmationDialog } from '@/look/dialogs/ConfirmationDialog'
import { Dialog } from '@/look/dialogs/Dialog'
import { OpenPromptDialog } from '@/look/dialogs/PromptDialog'
import { ContextMenu, type ContextMenuItem } from '@/look/menu/ContextMenu'

/**
 * Stands in where a handler is required but the sample has nothing to do.
 */
const nothing = () => {}
const chatItems: ContextMenuItem[] = [
  {
    id: 'delete',
    icon: 'trash',
    label: 'Удалить чат (у меня)',
    danger: true,
    // The void drops the answer, so agreeing deletes nothing here.
    onClick: () => void confirmAction('Удалить чат с Анной на этом устройстве?', 'Удалить'),
  },
  { id: 'pin', icon: 'pin', label: 'Закрепить', onClick: nothing },
  { id: 'mute', icon: 'mute', label: 'Без звука', onClick: nothing },
  { id: 'folder', icon: 'folder-plus', label: 'В папку', onClick: nothing, disabled: true },
  { id: 'archive', icon: 'archive', label: 'В архив', onClick: nothing },
]

export function Overlays() {
  const anchor = useRef<HTMLButtonElement>(null)
  // One value for two layers: opening the dialog replaces the popover. The panel button sets null
  // when either is open, and 'popover' otherwise.
  const [open, setOpen] = useState<'popover' | 'dialog' | null>(null)
  // Undefined means no menu. The coordinates are those of the click within the window, and header
  // tells whether the row of reactions goes on top.
  const [menu, setMenu] = useState<{ x: number; y: number; header: boolean }>()
  const close = () => setOpen(null)
  const menuAt = (event: MouseEvent, header: boolean) => {
    // On a right click this keeps the browser's own menu from appearing as well.
    event.preventDefault()
    setMenu({ x: event.clientX, y: event.clientY, header })
  }
  // Both prompt buttons differ in multiline alone; what is submitted goes straight to showToast.
  const ask = (multiline: boolean) =>
    openPromptDialog({
      title: 'Название папки',
      initial: 'Семья',
      submitLabel: 'Сохранить',
      multiline,
      onSubmit: showToast,
    })

  // In the ContextMenu below, header comes after the spread of menu and must stay there: it
  // replaces the boolean from the state with the element to draw, or with false.
  return (
    <Card title="Поверх страницы" onContextMenu={(event) => menuAt(event, false)}>
      <div className="book-line">
        <Button ref={anchor} aria-expanded={open === 'popover'} onClick={() => setOpen(open ? null : 'popover')}>
          Панель
        </Button>
        <Button onClick={(event) => menuAt(event, false)}>Меню</Button>
        <Button onClick={(event) => menuAt(event, true)}>Меню сообщения</Button>
        <Button onClick={() => setOpen('dialog')}>Диалог</Button>
        <Button onClick={() => void confirmAction('Выйти из аккаунта?', 'Выйти')}>Вопрос</Button>
        <Button onClick={() => ask(false)}>Строка</Button>
        <Button onClick={() => ask(true)}>Текст</Button>
        <Button onClick={() => showToast('Файл сохранён', { action: { label: 'Открыть', onClick: nothing } })}>
          Уведомление
        </Button>
      </div>
      {open === 'popover' && (
        <Popover anchor={anchor} label="Новый контакт" onClose={close}>
          <Field label="Адрес" placeholder="адрес: имя@сервер">
            <IconButton icon="check" label="Добавить" />
          </Field>
        </Popover>
      )}
      {open === 'dialog' && (
        <Dialog title="Устройства Анны" onClose={close} actions={<Button kind="filled">Доверять</Button>}>
          <p>Сравните отпечаток с тем, что видит Анна на своём устройстве.</p>
          <Button onClick={(event) => menuAt(event, false)}>Меню поверх диалога</Button>
        </Dialog>
      )}
      {menu && (
        <ContextMenu
          {...menu}
          items={chatItems}
          header={menu.header && <Reactions />}
          onClose={() => setMenu(undefined)}
        />
      )}
      <OpenPromptDialog />
      <ConfirmationDialog />
    </Card>
  )
}

function Reactions() {
  return (
    <div className="book-reactions">
      {['👍', '❤️', '😂', '🔥', '😮', '😢'].map((emoji) => (
        <button key={emoji} type="button">
          {emoji}
        </button>
      ))}
    </div>
  )
}
