/*
 * Draws one planet for each flight in a fixed list, side by side in a card.
 */
import { Card } from '@/look/controls/Card'
import type { StageFlight } from '@/look/stage/flights'
import { PlanetStage } from '@/look/stage/PlanetStage'

/**
 * Flights double as keys, so none may repeat. All get downloadPercent 40, whatever their
 * condition.
 */
const FLIGHTS: StageFlight[] = [
  'steady',
  'guest',
  'offline',
  'connecting',
  'attention',
  'update-available',
  'update-downloading',
  'update-ready',
]

/** The passport's planet in every condition of the program. */
export const Stages = () => (
  <Card title="Планета паспорта">
    <div className="book-stages">
      {FLIGHTS.map((flight) => (
        <PlanetStage key={flight} flight={flight} downloadPercent={40} />
      ))}
    </div>
  </Card>
)
