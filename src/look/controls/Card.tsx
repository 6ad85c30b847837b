import { type ComponentProps, useId } from 'react'

/** A raised surface around things that belong together. */
export function Card({ title, className = '', children, ...rest }: ComponentProps<'section'> & { title?: string }) {
  const id = useId()
  return (
    <section {...rest} aria-labelledby={title ? id : undefined} className={`ui-card ${className}`.trimEnd()}>
      {title && <h3 id={id}>{title}</h3>}
      {children}
    </section>
  )
}
