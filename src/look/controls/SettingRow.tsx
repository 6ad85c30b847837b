import type { ReactNode } from 'react'

/** A setting whose control is more than a switch: what it is, and the control at its right, or below where it is narrow. */
export const SettingRow = ({ title, hint, children }: { title: ReactNode; hint?: ReactNode; children?: ReactNode }) => (
  <div className="ui-setting">
    <span className="ui-switch-text">
      <span>{title}</span>
      {hint && <small>{hint}</small>}
    </span>
    {children && <div>{children}</div>}
  </div>
)
