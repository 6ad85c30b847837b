import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'

/** Says how the next message leaves in a chat whose messages go without encryption. */
export function PlainLabel({ encrypted }: { encrypted: boolean }) {
  return (
    <p className={`composer-plain${encrypted ? ' composer-plain-encrypted' : ''}`}>
      <Icon name={encrypted ? 'lock' : 'unlock'} size={16} />
      {encrypted ? 'Этот черновик отправится с шифрованием' : 'Текст без сквозного шифрования'}
    </p>
  )
}

export function PlainToggle({ on, disabled, onToggle }: { on: boolean; disabled: boolean; onToggle: () => void }) {
  return (
    <IconButton
      icon={on ? 'unlock' : 'lock'}
      label="Режим без сквозного шифрования"
      title={on ? 'Вернуть сквозное шифрование' : 'Отправлять текст без шифрования'}
      aria-pressed={on}
      disabled={disabled}
      onClick={onToggle}
    />
  )
}
