import { useRef } from 'react'
import { Button } from '@/look/controls/Button'

interface FileButtonProps {
  /** Names the chooser. */
  label: string
  accept: string
  busy: boolean
  small?: boolean
  onFile: (file: File) => void
  children: string
}

/** Opens a chooser for one file. */
export function FileButton({ label, accept, busy, small, onFile, children }: FileButtonProps) {
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <>
      <Button small={small} busy={busy} onClick={() => chooser.current?.click()}>
        {children}
      </Button>
      <input
        ref={chooser}
        type="file"
        hidden
        aria-label={label}
        accept={accept}
        onChange={({ target }) => {
          const [file] = target.files ?? []
          target.value = '' // the same file can be chosen again
          if (file) onFile(file)
        }}
      />
    </>
  )
}
