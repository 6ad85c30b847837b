import { useState } from 'react'
import { Button } from '@/look/controls/Button'
import { Dialog } from '@/look/dialogs/Dialog'
import { CoachArt, type CoachIcon } from '@/settings/install/coachGlyphs'

interface Step {
  icon: CoachIcon
  title: string
  text: string
}

const IOS_HOME_STEPS: readonly Step[] = [
  {
    icon: 'share',
    title: 'Внизу экрана синяя кнопка',
    text: 'Квадратик со стрелкой вверх. Это «Поделиться». Нажмите на неё пальцем.',
  },
  { icon: 'home', title: 'Листайте список вниз', text: 'Ищите строку «На экран Домой». Нажмите её.' },
  { icon: 'plus', title: 'Справа вверху «Добавить»', text: 'Телефон спросит ещё раз. Нажмите «Добавить».' },
  {
    icon: 'home',
    title: 'Готово. Откройте ярлык',
    text: 'На рабочем столе появится иконка Tremzor. Нажмите её и разрешите уведомления, когда спросит.',
  },
]
const IN_APP_BROWSER_STEPS: readonly Step[] = [
  {
    icon: 'safari',
    title: 'Сейчас вы не в Safari',
    text: 'Ярлык ставится только из браузера Safari. Нажмите кнопку «ещё» в этом приложении и выберите «Открыть в Safari».',
  },
]

interface InstallCoachProps {
  /** The page shows inside another app. */
  inApp: boolean
  onClose: () => void
  onDone: () => void
}

/** Shows an iPhone's user where to tap. */
export function InstallCoach({ inApp, onClose, onDone }: InstallCoachProps) {
  const steps = inApp ? IN_APP_BROWSER_STEPS : IOS_HOME_STEPS
  const [at, setAt] = useState(0)
  const { icon, title, text } = steps[at]!
  const isLast = at === steps.length - 1
  return (
    <Dialog
      low
      label="Как поставить на телефон"
      title={`Шаг ${at + 1} из ${steps.length}`}
      onClose={onClose}
      actions={
        <>
          {at === 0 ? <Button onClick={onClose}>Закрыть</Button> : <Button onClick={() => setAt(at - 1)}>Назад</Button>}
          <Button kind="filled" onClick={isLast ? onDone : () => setAt(at + 1)}>
            {isLast ? 'Готово, ярлык есть' : 'Дальше'}
          </Button>
        </>
      }
    >
      <div className="install-step" aria-live="polite">
        <CoachArt icon={icon} />
        <h3>{title}</h3>
        <p>{text}</p>
      </div>
    </Dialog>
  )
}
