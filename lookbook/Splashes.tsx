import { BootSplash } from '@/look/splash/BootSplash'
import { DotTitle } from '@/look/splash/DotTitle'
import { Card } from '@/look/controls/Card'

/** The pictures that people see before the program. */
export const Splashes = () => (
  <Card title="Заставка">
    <div className="book-splash">
      <BootSplash status="Загрузка…" />
    </div>
    <DotTitle text="TREMZOR" compact />
  </Card>
)
