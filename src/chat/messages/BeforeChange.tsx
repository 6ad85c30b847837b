import { Component, type ReactNode } from 'react'

interface BeforeChangeProps {
  /** Called while the page still shows what was there, which no hook can do. */
  look: () => void
  children: ReactNode
}

/** Lets a screen look at what it shows right before that changes. */
export class BeforeChange extends Component<BeforeChangeProps> {
  override getSnapshotBeforeUpdate(previous: BeforeChangeProps): null {
    previous.look()
    return null
  }

  /** React asks for it beside the other one. */
  override componentDidUpdate(): void {}

  override render(): ReactNode {
    return this.props.children
  }
}
