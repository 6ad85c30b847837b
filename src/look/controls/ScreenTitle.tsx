import type { ReactNode } from 'react'

const takeFocus = (title: HTMLElement | null) => title?.focus({ preventScroll: true })

/** The heading of a screen that just opened: the keyboard and screen readers go on from here. */
export const ScreenTitle = ({ children }: { children: ReactNode }) => (
  <h1 ref={takeFocus} className="ui-cut screen-title" tabIndex={-1}>
    {children}
  </h1>
)
