import type { ReactNode } from 'react'
import './checks.css'

interface CheckLine {
  level: 'ok' | 'warn' | 'bad' | 'skip'
  mark: string
  text: ReactNode
  remark?: string
}

/** What checks found, one line each. */
export const CheckLines = ({ label, lines }: { label: string; lines: readonly CheckLine[] }) => (
  <ul className="settings-checks" aria-label={label}>
    {lines.map(({ level, mark, text, remark }, at) => (
      <li key={at} className={`settings-${level}`}>
        <i>{mark}</i>
        <span>
          {text}
          {remark && <small>{remark}</small>}
        </span>
      </li>
    ))}
  </ul>
)
