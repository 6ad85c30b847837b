import { Card } from '@/look/controls/Card'
import { serviceSceneRadius } from '@/look/scenes/renderPoints'
import { ServiceScene } from '@/look/scenes/ServiceScene'

const ABSTRACT = ['nodes', 'orbits', 'pulse', 'rings', 'waves', 'graph', 'ledger', 'grid']

/** The pictures beside the titles of the services, and those that no screen shows yet. */
export const Scenes = () => (
  <Card title="Картинки сервисов">
    {[Object.keys(serviceSceneRadius), ABSTRACT].map((kinds, row) => (
      <div key={row} className="book-line">
        {kinds.map((kind) => (
          <div key={kind} style={row === 0 ? { width: 114, height: 56 } : { width: 280, height: 140 }}>
            <ServiceScene kind={kind} />
          </div>
        ))}
      </div>
    ))}
  </Card>
)
