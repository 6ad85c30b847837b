import { errorText } from '@/core/errorText'
import { isNoSessionError } from '@/crypto/manager/wrapKeys'
import type { DeviceTrust } from '@/crypto/trust/deviceTrust'

export interface KeyFailure {
  noSession: boolean
  outOfRange: boolean
  /** The message's key was used already: it is a repeat, and the session is sound. */
  spent: boolean
  badMac: boolean
  /** The session is out of step: a key-exchange message may start another one. */
  broken: boolean
  /** It was sent with another identity key than the device's. */
  foreignKey: boolean
  text: string
}

/** The crypto worker's errors arrive as texts, which begin with the error's name. */
export function classifyKeyFailure(error: unknown, isOld: boolean): KeyFailure {
  const text = errorText(error)
  const noSession = isNoSessionError(error)
  const outOfRange = text.includes('Over 2000 messages into the future') || text.includes('Message counter wrapped')
  const spent = isOld && !outOfRange && text.includes('MessageCounter')
  const badMac = text.includes('Bad MAC')
  const broken = spent || badMac || text.includes('InvalidMessage') || noSession || outOfRange
  const foreignKey = text.includes('Unknown identity key')
  return { noSession, outOfRange, spent, badMac, broken, foreignKey, text }
}

/** What the user has to decide. */
export function approvalHint(reason: NonNullable<DeviceTrust['reason']>, own: boolean): string {
  if (reason === 'identity_changed')
    return own
      ? 'Ключ другого вашего устройства изменился. Проверьте его личность.'
      : 'Ключ устройства изменился. Проверьте личность собеседника.'
  return own
    ? 'Другое ваше устройство ждёт проверки отпечатка.'
    : 'Новое устройство собеседника ждёт проверки отпечатка.'
}

/** What the user is told about the failed decryption, and whether it says enough for the trace. */
export function failureHint(
  last: KeyFailure,
  alreadyRead: boolean,
  senderDevice: number,
): { hint: string; known: boolean } {
  const reason = last.noSession
    ? 'нет сессии с этим устройством, нажми «Наладить шифрование»'
    : last.outOfRange
      ? 'рассинхрон счетчика сообщений (рабочая сессия сохранена)'
      : alreadyRead
        ? 'старое сообщение из истории: ключ уже израсходован, восстановить нельзя'
        : last.badMac
          ? 'bad-mac (рассинхрон сессии)'
          : undefined
  return {
    hint: `${reason ?? (last.text.slice(0, 80) || 'unknown')}, sid ${senderDevice}`,
    known: reason !== undefined,
  }
}
