import { Disclosure } from '@/look/controls/Disclosure'
import { Select } from '@/look/controls/Field'
import { formatStars } from '@/passport/partner/campaigns'
import type { PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

interface ChartProps {
  rows: PartnerSnapshot['daily']
  selected: number
  onSelect: (index: number) => void
}

const compact = new Intl.NumberFormat('ru-RU', { notation: 'compact', maximumFractionDigits: 1 })

/** What each day has brought; refunds lie below zero. */
export function PartnerEarningsChart({ rows, selected, onSelect }: ChartProps) {
  const values = rows.map(({ earnedStars }) => earnedStars)
  const low = Math.min(0, ...values)
  const high = Math.max(1, ...values)
  const x = (index: number) => 72 + (index / Math.max(1, rows.length - 1)) * 420
  const y = (value: number) => 137 - ((value - low) / (high - low)) * 112
  const at = Math.min(selected, rows.length - 1)
  return (
    <div className="partner-chart">
      <div className="partner-line">
        <Select
          label="День UTC"
          aria-label="День на графике"
          value={at}
          onChange={({ target }) => onSelect(Number(target.value))}
        >
          {rows.map(({ date }, index) => (
            <option key={date} value={index}>
              {date}
            </option>
          ))}
        </Select>
        <output className="partner-figure">{formatStars(values[at]!)}</output>
      </div>
      <svg viewBox="0 0 510 165" role="img" aria-label="Начисления по дням">
        {[high, 0, ...(low < 0 ? [low] : [])].map((value) => (
          <g key={value}>
            <line x1="72" x2="492" y1={y(value)} y2={y(value)} />
            <text x="2" y={y(value) + 4}>
              {compact.format(value)} ★
            </text>
          </g>
        ))}
        <polyline points={values.map((value, index) => `${x(index)},${y(value)}`).join(' ')} />
        {rows.map(({ date, earnedStars }, index) => (
          <circle key={date} cx={x(index)} cy={y(earnedStars)} r={index === at ? 5 : 2.5}>
            <title>{`${date}: ${formatStars(earnedStars)}`}</title>
          </circle>
        ))}
      </svg>
      <p className="partner-line">
        <span>{rows[0]!.date}</span>
        <span>Начисления с учётом возвратов · UTC</span>
        <span>{rows.at(-1)!.date}</span>
      </p>
      <Disclosure title="Таблица начислений">
        <table>
          <thead>
            <tr>
              <th>Дата UTC</th>
              <th>Начислено</th>
            </tr>
          </thead>
          <tbody>
            {rows.map(({ date, earnedStars }) => (
              <tr key={date}>
                <td>{date}</td>
                <td>{formatStars(earnedStars)}</td>
              </tr>
            ))}
          </tbody>
        </table>
      </Disclosure>
    </div>
  )
}
