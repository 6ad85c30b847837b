const time = new Intl.DateTimeFormat('ru', { dateStyle: 'short', timeStyle: 'medium' })

export const JournalRow = ({ at, title, text }: { at: number; title: string; text: string }) => (
  <li className="journal-row">
    <time dateTime={new Date(at).toISOString()}>{time.format(at)}</time>
    <b>{title}</b>
    <span>{text}</span>
  </li>
)
