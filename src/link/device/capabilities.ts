import type { LinkKind } from '@/link/frames/packet'

/** What a device can do in a session. */
interface LinkCapabilities {
  kind: LinkKind | 'android-tv' | 'unknown'
  /** Show its screen. */
  screen: boolean
  /** Be controlled. */
  control: boolean
  files: boolean
  /** Be entered by its password, with nobody there. */
  unattended: boolean
}

export function linkCapabilities(kind: string, canCapture = true, opensByPassword = false): LinkCapabilities {
  const known = (['windows', 'android', 'android-tv', 'web'] as const).find((one) => one === kind)
  const windows = known === 'windows'
  return {
    kind: known ?? 'unknown',
    screen: (windows || known === 'web') && canCapture,
    control: windows,
    files: windows || known === 'android' || known === 'web',
    unattended: windows && opensByPassword,
  }
}

export function describeLinkCapabilities({ kind, screen, control, files, unattended }: LinkCapabilities): string {
  if (unattended)
    return 'По номеру и PIN этот компьютер открыт без подтверждения. Экран и управление включаются сразу. Выключить можно здесь.'
  if (kind === 'windows' && screen)
    return 'Экран и файлы в сеансе Link. Управление включаете вы, кнопкой. Без вас его нет.'
  if (control)
    return 'Экран этим окном не открывается. Файлы в сеансе есть. Управление включится, только если экран открылся.'
  if (screen) return 'Экран можно показать в сеансе и в звонке. Файлы есть. Управлять браузером как компьютером нельзя.'
  return files
    ? 'Отсюда экран не показать. Файлы в сеансе есть. Управлять этим устройством нельзя.'
    : 'Отсюда экран не показать. Управления нет.'
}
