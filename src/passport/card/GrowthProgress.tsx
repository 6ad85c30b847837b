import { HelpPopover } from '@/look/controls/HelpPopover'
import { Progress } from '@/look/controls/Progress'
import { Icon } from '@/look/icons/Icon'
import { planetLevel } from '@/look/planets/planetLevels'
import type { EvolutionState } from '@/passport/levels/evolutionStore'
import { type EvolutionSnapshot, levelProgress } from '@/passport/levels/levelTable'

const NOTHING_YET = {
  loading: 'Загружаем прогресс…',
  offline: 'Подключитесь, чтобы получить прогресс.',
  ready: 'Прогресс пока недоступен на сервере пространства.',
  unavailable: 'Прогресс пока недоступен на сервере пространства.',
}
const NOT_FRESH = {
  loading: 'Обновляем прогресс…',
  offline: 'Начисления проверим после подключения.',
  unavailable: 'Сервер пока не подтвердил обновление.',
}
const points = new Intl.NumberFormat('ru-RU')

function NextLevel({ xp }: { xp: number }) {
  const { level, from, next, remaining } = levelProgress(xp)
  if (next === null)
    return (
      <p className="passport-line">
        <Icon name="check" size={16} /> Все 25 форм открыты
      </p>
    )
  const name = planetLevel(level + 1).nameRu
  return (
    <>
      <Progress label={`До уровня «${name}»`} hideLabel value={(xp - from) / (next - from)} />
      <p className="passport-line">
        <span>{name}</span> <span>Ещё {points.format(remaining)} опыта</span>
      </p>
    </>
  )
}

function Deed({ title, worth, earned, fresh }: { title: string; worth: number; earned: boolean; fresh: boolean }) {
  return (
    <li className="passport-line">
      <span>{title}</span>
      <span>
        {earned && <Icon name="check" size={14} />} +{worth}{' '}
        <small>{earned ? 'Начислено' : fresh ? 'Впереди' : 'Не начислено'}</small>
      </span>
    </li>
  )
}

function Progressing({ snapshot, status }: { snapshot: EvolutionSnapshot; status: EvolutionState['status'] }) {
  const { day, xp, login, chat } = snapshot
  const fresh = status === 'ready'
  return (
    <section className="passport-growth" aria-label="Прогресс эволюции">
      <p className="passport-line">
        <b>{points.format(xp)} опыта</b> <small>{fresh ? 'Обновлено' : 'Сохранённый прогресс'}</small>
      </p>
      <NextLevel xp={xp} />
      {status !== 'ready' && <p role="status">{NOT_FRESH[status]}</p>}
      <p className="passport-line">
        <span>За {day.split('-').toReversed().join('.')}</span>
        <small>По московскому времени</small>
        <HelpPopover title="Как растёт аватар">
          <p>
            Вход и личная переписка дают опыт раз в день, на всех ваших устройствах вместе. Переписка засчитывается,
            когда обе стороны написали хотя бы по два сообщения за две минуты или дольше.
          </p>
          <p>
            День начинается в полночь по Москве. Опыт остаётся и после перерывов, а каждый следующий уровень требует
            больше.
          </p>
        </HelpPopover>
      </p>
      <ul>
        <Deed title="Вход в приложение" worth={2} earned={login} fresh={fresh} />
        <Deed title="Переписка" worth={10} earned={chat} fresh={fresh} />
      </ul>
    </section>
  )
}

/** How far the user's planet is, and what today has given it. */
export const GrowthProgress = ({ status, snapshot }: EvolutionState) =>
  snapshot ? <Progressing snapshot={snapshot} status={status} /> : <p role="status">{NOTHING_YET[status]}</p>
