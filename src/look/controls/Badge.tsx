type BadgeProps = {
  count: number
  /** What is counted, for screen readers: "непрочитанных". */
  label: string
  /** For a chat that is silenced. */
  muted?: boolean
  title?: string
}

/** A count of what is new; nothing at zero. */
export function Badge({ count, label, muted, title }: BadgeProps) {
  if (count <= 0) return null
  return (
    <span className={`ui-badge${muted ? ' ui-badge-muted' : ''}`} title={title}>
      <span className="ui-unseen">{label}: </span>
      {count > 99 ? '99+' : count}
    </span>
  )
}
