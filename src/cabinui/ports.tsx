import type { ReactNode } from 'react'
import { port } from '@/core/ports'
import { type ServiceArea, serviceTitles } from '@/core/serviceTitles'
import { ScreenTitle } from '@/look/controls/ScreenTitle'

interface ServiceHeaderProps {
  id: ServiceArea
  /** The small picture beside the title. */
  scene: string
  actions: ReactNode
}

/** The head that the cabins share with the pages of the services. */
export const serviceHeader = port(({ id, actions }: ServiceHeaderProps): ReactNode => (
  <header className="cabins-head">
    <ScreenTitle>{serviceTitles[id].title}</ScreenTitle>
    {actions}
  </header>
))
