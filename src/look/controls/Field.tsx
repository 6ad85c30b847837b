import { type ComponentProps, type ReactNode, useId } from 'react'
import { Icon, type IconName } from '../icons/Icon'

type FrameProps = {
  label: string
  /** Keeps the label for screen readers only, where the place says enough. */
  hideLabel?: boolean
  hint?: ReactNode
  /** What is wrong with the text; shown in place of the hint and read aloud. */
  error?: string | null
}

/** Label, box, and hint or error around one text control, tied together for screen readers. */
function FieldFrame({
  id,
  label,
  hideLabel,
  hint,
  error,
  className = '',
  children,
}: FrameProps & { id: string; className?: string; children: ReactNode }) {
  return (
    <div className={`ui-field ${className}`.trimEnd()}>
      <label htmlFor={id} className={hideLabel ? 'ui-unseen' : 'ui-field-label'}>
        {label}
      </label>
      <div className="ui-field-box">{children}</div>
      {error ? (
        <p id={`${id}-note`} className="ui-field-error" role="alert">
          {error}
        </p>
      ) : (
        hint && (
          <p id={`${id}-note`} className="ui-field-hint">
            {hint}
          </p>
        )
      )}
    </div>
  )
}

function controlProps(id: string, { hint, error }: FrameProps) {
  return { id, 'aria-invalid': error ? true : undefined, 'aria-describedby': error || hint ? `${id}-note` : undefined }
}

type FieldProps = FrameProps &
  ComponentProps<'input'> & {
    icon?: IconName
    /** Buttons at the end of the box. */
    children?: ReactNode
  }

/** One line of text. Everything that an input takes goes through to it. */
export function Field({ label, hideLabel, hint, error, icon, className, children, ...input }: FieldProps) {
  const ownId = useId()
  const id = input.id ?? ownId
  const frame = { label, hideLabel, hint, error }
  return (
    <FieldFrame {...frame} id={id} className={className}>
      {icon && <Icon name={icon} size={18} />}
      <input type="text" {...input} {...controlProps(id, frame)} />
      {children}
    </FieldFrame>
  )
}

export function TextArea({
  label,
  hideLabel,
  hint,
  error,
  className,
  ...area
}: FrameProps & ComponentProps<'textarea'>) {
  const ownId = useId()
  const id = area.id ?? ownId
  const frame = { label, hideLabel, hint, error }
  return (
    <FieldFrame {...frame} id={id} className={className}>
      <textarea rows={3} {...area} {...controlProps(id, frame)} />
    </FieldFrame>
  )
}

/** One of many, where `Choice` would grow too long. Children are the options. */
export function Select({ label, hideLabel, hint, error, className, ...select }: FrameProps & ComponentProps<'select'>) {
  const ownId = useId()
  const id = select.id ?? ownId
  const frame = { label, hideLabel, hint, error }
  return (
    <FieldFrame {...frame} id={id} className={className}>
      <select {...select} {...controlProps(id, frame)} />
    </FieldFrame>
  )
}
