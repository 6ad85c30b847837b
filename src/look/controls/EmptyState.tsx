import type { ReactNode } from 'react'
import { Icon, type IconName } from '../icons/Icon'
import { Spinner } from './Spinner'

type EmptyStateProps = {
  /** `loading` shows that the content is still on its way. */
  icon: IconName | 'loading'
  title: string
  text?: ReactNode
  /** The button that helps out of it. */
  children?: ReactNode
}

/** Stands where content would: nothing there yet, still loading, failed or offline. */
export function EmptyState({ icon, title, text, children }: EmptyStateProps) {
  return (
    <div className="ui-empty" role="status">
      {icon === 'loading' ? <Spinner /> : <Icon name={icon} size={40} />}
      <h2>{title}</h2>
      {text && <p>{text}</p>}
      {children}
    </div>
  )
}
