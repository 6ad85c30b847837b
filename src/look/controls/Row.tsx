import type { ComponentProps, ReactNode } from 'react'

type RowProps = Omit<ComponentProps<'div'>, 'title' | 'onClick'> & {
  /** Icon or avatar before the text. */
  leading?: ReactNode
  title: ReactNode
  detail?: ReactNode
  selected?: boolean
  disabled?: boolean
  /** Makes the row a button. What stands at the end (`children`) stays pressable by itself. */
  onClick?: () => void
}

/** One line of a list: a person, a file, a device. */
export function Row({
  leading,
  title,
  detail,
  selected,
  disabled,
  onClick,
  className = '',
  children,
  ...rest
}: RowProps) {
  const content = (
    <>
      {leading}
      <span className="ui-row-text">
        <span>{title}</span>
        {detail && <span className="ui-row-detail">{detail}</span>}
      </span>
    </>
  )
  return (
    <div {...rest} className={`ui-row${selected ? ' ui-row-selected' : ''} ${className}`.trimEnd()}>
      {onClick ? (
        <button
          type="button"
          className="ui-row-main"
          disabled={disabled}
          aria-current={selected || undefined}
          onClick={onClick}
        >
          {content}
        </button>
      ) : (
        <div className="ui-row-main">{content}</div>
      )}
      {children}
    </div>
  )
}
