/** Every move of the dancers as a strip of moments. */
export function Dancers() {
  return (
    <section className="book-dancers">
      <h2>Танцоры</h2>
    </section>
  )
}
