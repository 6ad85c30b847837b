import type { P2pTransfer } from '@/media/transfer/transferStore'

const KIB = 1024
const MIB = KIB ** 2
const GIB = KIB ** 3

/** 1572864 as "1.5 МБ". */
export function formatFileBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 Б'
  if (bytes < KIB) return `${Math.round(bytes)} Б`
  if (bytes < MIB) return `${(bytes / KIB).toFixed(0)} КБ`
  if (bytes < GIB) return `${(bytes / MIB).toFixed(1)} МБ`
  return `${(bytes / GIB).toFixed(2)} ГБ`
}

/** Empty while nothing moves. */
export function formatTransferSpeed(bytesPerSecond: number): string {
  if (!Number.isFinite(bytesPerSecond) || bytesPerSecond <= 0) return ''
  if (bytesPerSecond < MIB) return `${(bytesPerSecond / KIB).toFixed(0)} КБ/с`
  return `${(bytesPerSecond / MIB).toFixed(1)} МБ/с`
}

/** Empty until it is known. */
function transferRouteText(route: P2pTransfer['route']): string {
  if (route === 'unknown') return ''
  return route === 'direct' ? 'напрямую' : 'через ретранслятор, без записи на сервер'
}

export const transferPercent = ({ transferred, size }: P2pTransfer): number =>
  Math.min(100, Math.round((transferred / Math.max(1, size)) * 100))

export function p2pStatusText({ status, direction }: P2pTransfer): string {
  const sending = direction === 'out'
  return {
    incoming: 'Входящий файл напрямую (P2P)',
    offering: 'Ждём, пока собеседник нажмёт «Принять»…',
    connecting: 'Устанавливаем прямое соединение…',
    transferring: sending ? 'Отправляем напрямую…' : 'Принимаем напрямую…',
    done: sending ? 'Файл передан напрямую' : 'Файл сохранён',
    cancelled: 'Передача отменена',
    error: 'Передача не завершилась',
  }[status]
}

/** The status with how far it is, how fast, and which way. */
export function transferProgressText(transfer: P2pTransfer): string {
  const { status, transferred, size, speedBps, route } = transfer
  const moving = status === 'transferring'
  const running = moving || status === 'connecting' || status === 'offering'
  return [
    p2pStatusText(transfer),
    moving && `${transferPercent(transfer)}% (${formatFileBytes(transferred)} из ${formatFileBytes(size)})`,
    moving && formatTransferSpeed(speedBps),
    running && transferRouteText(route),
  ]
    .filter(Boolean)
    .join(' · ')
}
