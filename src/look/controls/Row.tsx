import type { ComponentProps, ReactNode } from 'react'

type RowProps = Omit<ComponentProps<'div'>, 'title' | 'onClick'> & {
  /** Icon or avatar before the text. */
  leading?: ReactNode
  title: ReactNode
  detail?: ReactNode
  /** Said at the end, as a part of the button. */
  aside?: ReactNode
  /** Read aloud in place of the button's texts. */
  label?: string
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
  aside,
  label,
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
      {aside}
    </>
  )
  return (
    <div {...rest} className={`ui-row${selected ? ' ui-row-selected' : ''} ${className}`.trimEnd()}>
      {onClick ? (
        <button
          type="button"
          className="ui-row-main"
          aria-label={label}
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

interface CheckRowProps extends Pick<RowProps, 'leading' | 'title' | 'detail' | 'disabled'> {
  /** Of the check box. */
  label: string
  checked: boolean
  onChange: (checked: boolean) => void
}

/** One line of a list from which people choose several. */
export const CheckRow = ({ leading, title, detail, label, checked, disabled, onChange }: CheckRowProps) => (
  <label className={`ui-row ui-check ui-check-row${checked ? ' ui-row-selected' : ''}`}>
    <span className="ui-row-main">
      {leading}
      <span className="ui-row-text">
        <span>{title}</span>
        {detail && <span className="ui-row-detail">{detail}</span>}
      </span>
    </span>
    <input
      type="checkbox"
      aria-label={label}
      checked={checked}
      disabled={disabled}
      onChange={(event) => onChange(event.target.checked)}
    />
  </label>
)
