import { Card } from '@/look/controls/Card'
import type { ServiceRecord } from '@/passport/binding/passportSnapshot'
import { whenFormat } from '@/passport/passportTexts'

/** What a bot knows of the user's subscription or purchases. */
export function BotSummary({ summary }: { summary: ServiceRecord }) {
  const { title, stats, items, updatedAt } = summary
  const updated = Date.parse(updatedAt)
  return (
    <Card title={`Из бота: ${title}`} className="hub-bot">
      {stats.length > 0 && (
        <dl className="hub-facts">
          {stats.map(({ label, value }, index) => (
            <div key={index}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      {items.length > 0 && (
        <ul className="hub-list">
          {items.map((item, index) => (
            <li key={index}>
              <b>{item.title}</b>
              {item.meta && <span>{item.meta}</span>}
              {item.at && <time>{item.at}</time>}
            </li>
          ))}
        </ul>
      )}
      {!Number.isNaN(updated) && <small>Бот обновил: {whenFormat.format(updated)}</small>}
    </Card>
  )
}
