import type { ServiceId } from '@/core/screens'
import { reportLocalError } from '@/core/log/errorJournal'
import { Late } from '@/look/controls/Late'
import { ServiceHeader } from '@/passport/header/ServiceHeader'
import { servicesCatalog } from '@/shell/services/catalog'
import './services.css'

/** The page of a service or of the cabins. */
export function ServiceView({ id, onBack }: { id: ServiceId | 'rooms'; onBack: () => void }) {
  const { load } = servicesCatalog[id]
  return (
    <div className="service" data-service={id}>
      {/* The cabins have a head of their own. */}
      {id !== 'rooms' && <ServiceHeader id={id} scene={id} onBack={onBack} />}
      <Late key={id} load={load} onFailure={() => reportLocalError(id === 'rooms' ? 'shuttle' : id, 'screen')} />
    </div>
  )
}
