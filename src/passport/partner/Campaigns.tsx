import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Select } from '@/look/controls/Field'
import { SearchField } from '@/look/controls/SearchField'
import { type CampaignSort, filterPartnerCampaigns, formatCount, formatStars } from '@/passport/partner/campaigns'
import type { PartnerSnapshot } from '@/passport/partner/partnerSnapshot'

const SORTS: readonly [CampaignSort, string][] = [
  ['earned', 'По начислениям'],
  ['clicks', 'По переходам'],
  ['paid', 'По оплатившим'],
  ['name', 'По названию'],
]
const percent = new Intl.NumberFormat('ru-RU', { maximumFractionDigits: 1 })

export interface CampaignView {
  query: string
  sort: CampaignSort
}

interface CampaignsProps {
  data: PartnerSnapshot
  cabinet: string
  view: CampaignView
  onView: (view: CampaignView) => void
  exporting: boolean
  onExport: () => void
}

/** Which links bring people, since the beginning. */
export function Campaigns({ data, cabinet, view, onView, exporting, onExport }: CampaignsProps) {
  const shown = filterPartnerCampaigns(data.campaigns, view.query, view.sort)
  return (
    <Card>
      <small>ПОНИМАТЬ И УЛУЧШАТЬ</small>
      <div className="partner-line">
        <h3>Кампании и атрибуция</h3>
        <a href={cabinet} target="_blank" rel="noopener noreferrer">
          Управлять ссылками
        </a>
      </div>
      <p>Данные кампаний накопительные и не меняются с фильтром периода.</p>
      <SearchField
        label="Поиск кампаний"
        placeholder="Название или код"
        value={view.query}
        onChange={(query) => onView({ ...view, query })}
      />
      <div className="partner-line">
        <Select
          label="Порядок"
          aria-label="Порядок кампаний"
          value={view.sort}
          onChange={({ target }) => onView({ ...view, sort: target.value as CampaignSort })}
        >
          {SORTS.map(([id, title]) => (
            <option key={id} value={id}>
              {title}
            </option>
          ))}
        </Select>
        <Button small icon="download" disabled={exporting || shown.length === 0} onClick={onExport}>
          Выгрузить кампании CSV
        </Button>
      </div>
      <p role="status">
        Показано: {shown.length} из {data.campaigns.length} · за всё время
      </p>
      {shown.length > 0 ? (
        <>
          <small>Таблицу можно прокрутить в сторону</small>
          <div className="partner-table" role="region" aria-label="Таблица кампаний за всё время" tabIndex={0}>
            <table>
              <caption className="ui-unseen">Кампании за всё время</caption>
              <thead>
                <tr>
                  {['Кампания', 'Переходы', 'Оплатили', 'Оплатившие / переходы', 'Начислено'].map((title) => (
                    <th key={title}>{title}</th>
                  ))}
                </tr>
              </thead>
              <tbody>
                {shown.map(({ code, name, clicks, paidCustomers, earnedStars }) => (
                  <tr key={code}>
                    <td>
                      <b>{name || code || 'Без метки'}</b>
                      <small>{code || 'Без кода кампании'}</small>
                    </td>
                    <td>{formatCount(clicks)}</td>
                    <td>{formatCount(paidCustomers)}</td>
                    <td>{clicks ? `${percent.format((paidCustomers / clicks) * 100)} %` : 'Нет переходов'}</td>
                    <td>{formatStars(earnedStars)}</td>
                  </tr>
                ))}
              </tbody>
            </table>
          </div>
        </>
      ) : (
        <p>
          {view.query.trim()
            ? 'Кампаний по этому запросу нет.'
            : 'Кампаний пока нет. Создайте отслеживаемую ссылку в веб-кабинете.'}
        </p>
      )}
      <p>Отношение оплативших к переходам описывает активность, а не конверсию одной группы.</p>
    </Card>
  )
}
