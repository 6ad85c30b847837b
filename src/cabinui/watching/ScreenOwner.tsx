/** Whose screen it is. */
export const ScreenOwner = ({ name }: { name: string }) => (
  <span className="cabin-screen-owner">
    <b className="ui-cut">{name}</b>
    <small>Экран</small>
  </span>
)
