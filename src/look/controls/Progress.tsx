import type { ReactNode } from 'react'

type ProgressProps = {
  /** Names the work; shown above the bar unless hidden. */
  label: string
  hideLabel?: boolean
  /** From 0 to 1; without it the end is not known. */
  value?: number
  /** Read aloud instead of a percentage. */
  valueText?: string
  /** At the right of the label: bytes, time left. */
  detail?: ReactNode
}

export function Progress({ label, hideLabel, value, valueText, detail }: ProgressProps) {
  const known = value === undefined ? undefined : Math.min(1, Math.max(0, value))
  return (
    <div className="ui-progress">
      {!hideLabel && (
        <div className="ui-progress-text">
          <span>{label}</span>
          {detail && <span>{detail}</span>}
        </div>
      )}
      <div
        className="ui-progress-track"
        role="progressbar"
        aria-label={label}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuetext={valueText}
        aria-valuenow={known === undefined ? undefined : Math.round(known * 100)}
      >
        {known === undefined ? (
          <div className="ui-progress-fill ui-progress-endless" />
        ) : (
          <div className="ui-progress-fill" style={{ scale: `${known} 1` }} />
        )}
      </div>
    </div>
  )
}
