/** Shows that something is under way. Give a label where no text beside it says what. */
export function Spinner({ label }: { label?: string }) {
  return label ? (
    <span className="ui-spinner" role="status" aria-label={label} />
  ) : (
    <span className="ui-spinner" aria-hidden />
  )
}
