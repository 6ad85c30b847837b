type BadgeProps = {
  count: number
  /** What is counted, for screen readers: "непрочитанных". */
  label: string
  /** For a chat that is silenced. */
  muted?: boolean
}

/** A count of what is new; nothing at zero. */
export function Badge({ count, label, muted }: BadgeProps) {
  if (count <= 0) return null
  return (
    <span className={`ui-badge${muted ? ' ui-badge-muted' : ''}`}>
      {count > 99 ? '99+' : count}
      <span className="ui-unseen"> {label}</span>
    </span>
  )
}
