import type { ReactNode } from 'react'
import { Notice } from '@/look/controls/Notice'

/** Older devices of the user don't hide with the others. */
export const ShownElsewhere = ({ names, button }: { names: readonly string[]; button?: ReactNode }) => (
  <Notice tone="warn" action={button}>
    {`Ваше место показывает другое ваше устройство: ${names.join('; ')}. Кому оно видно, выбирают на нём. Если кнопка «Скрыть» не помогла, выключите показ на нём самом.`}
  </Notice>
)
