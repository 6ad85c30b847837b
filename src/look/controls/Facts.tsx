/** What is known of something: terms with their values. */
export const Facts = ({ rows }: { rows: readonly (readonly [term: string, value: string])[] }) => (
  <dl className="ui-facts">
    {rows.map(([term, value]) => (
      <div key={term}>
        <dt>{term}</dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
)
