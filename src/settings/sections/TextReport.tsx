import type { ReactNode } from 'react'
import { copyText } from '@/core/window/copyText'
import { Button } from '@/look/controls/Button'

interface TextReportProps {
  text: string
  /** Of the button that copies it, and what it says then. */
  copy?: readonly [label: string, confirmation: string]
  children?: ReactNode
}

/** The result of a check, below its row, to read and to pass on. */
export const TextReport = ({ text, copy, children }: TextReportProps) => (
  <div className="settings-result">
    <pre className="settings-report" role="status">
      {text}
    </pre>
    {copy && (
      <Button small icon="copy" onClick={() => void copyText(text, copy[1])}>
        {copy[0]}
      </Button>
    )}
    {children}
  </div>
)
