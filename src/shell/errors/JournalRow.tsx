/** The login form brings this file, and would wait for a format that nobody may need. */
let format: Intl.DateTimeFormat | undefined
const timeOf = (at: number) =>
  (format ??= new Intl.DateTimeFormat('ru', { dateStyle: 'short', timeStyle: 'medium' })).format(at)

export const JournalRow = ({ at, title, text }: { at: number; title: string; text: string }) => (
  <li className="journal-row">
    <time dateTime={new Date(at).toISOString()}>{timeOf(at)}</time>
    <b>{title}</b>
    <span>{text}</span>
  </li>
)
