import { LookControls } from '@/look/palettes/LookControls'

export const LookSection = () => (
  <>
    <p className="settings-note">
      Цвета, шрифт крупных надписей и анимации Tremzor. Выбор хранится в профиле этого устройства.
    </p>
    <LookControls />
  </>
)
