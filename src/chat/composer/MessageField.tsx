import type { ComponentProps, RefObject } from 'react'
import { HintMarquee } from '@/chat/composer/HintMarquee'
import { pastedFiles } from '@/chat/composer/pickedFiles'
import { enterMessages, pageMessages } from '@/chat/messages/walkMessages'
import { enterSetting, isSendKey } from '@/core/settings/enterKey'
import { useSettings } from '@/core/settings/settingsStore'

interface MessageFieldProps extends Omit<ComponentProps<'textarea'>, 'onChange' | 'onPaste'> {
  ref: RefObject<HTMLTextAreaElement | null>
  empty: boolean
  /** Crawls through the field while it is empty. */
  hint?: string
  onText: (text: string) => void
  onFiles: (files: File[]) => void
  onEnter: () => void
}

/** The text being written. With Shift, Enter begins a new line; who wants that of Enter alone sends with Ctrl. */
export function MessageField({ hint, empty, onText, onFiles, onEnter, ...field }: MessageFieldProps) {
  const enterSends = useSettings((settings) => settings[enterSetting()])
  return (
    <div className="composer-field">
      {hint && empty && <HintMarquee text={hint} />}
      <textarea
        {...field}
        rows={1}
        aria-label="Сообщение"
        spellCheck
        lang="ru"
        autoCapitalize="sentences"
        autoCorrect="on"
        autoComplete="off"
        inputMode="text"
        enterKeyHint={enterSends ? 'send' : 'enter'}
        onChange={({ target }) => onText(target.value)}
        onKeyDown={(event) => {
          pageMessages(event)
          if (event.key === 'ArrowUp' && !event.currentTarget.value && enterMessages()) event.preventDefault()
          if (!isSendKey(event.nativeEvent)) return
          event.preventDefault()
          onEnter()
        }}
        onPaste={(event) => {
          const files = pastedFiles(event.clipboardData)
          if (files.length === 0) return
          event.preventDefault()
          onFiles(files)
        }}
      />
    </div>
  )
}
