import type { ServiceId } from '@/core/screens'
import { reportLocalError } from '@/core/log/errorJournal'
import { serviceTitles } from '@/core/serviceTitles'
import { EmptyState } from '@/look/controls/EmptyState'
import { IconButton } from '@/look/controls/IconButton'
import { Late } from '@/look/controls/Late'
import { ScreenTitle } from '@/look/controls/ScreenTitle'
import { servicesCatalog } from '@/shell/services/catalog'
import './services.css'

/** The page of a service or of the cabins. */
export function ServiceView({ id, onBack }: { id: ServiceId | 'rooms'; onBack: () => void }) {
  const name = id === 'rooms' ? 'shuttle' : id
  const { icon, load } = servicesCatalog[id]
  return (
    <div className="service" data-service={id}>
      {/* The cabins have a head of their own. */}
      {id !== 'rooms' && (
        <header className="service-head">
          <IconButton icon="arrow-left" label="Назад" onClick={onBack} />
          <ScreenTitle>{serviceTitles[name].title}</ScreenTitle>
        </header>
      )}
      {load ? (
        <Late key={id} load={load} onFailure={() => reportLocalError(name, 'screen')} />
      ) : (
        <div className="amid-sky">
          <EmptyState
            icon={icon}
            title="Раздел ещё строится"
            text="Он откроется здесь в одном из следующих обновлений."
          />
        </div>
      )}
    </div>
  )
}
