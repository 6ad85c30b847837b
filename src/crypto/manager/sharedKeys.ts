import { perAccount } from '@/core/account/perAccount'
import { confirmAction } from '@/core/ask/confirm'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showFailure } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { loadPart } from '@/core/partMissing'
import { serverNow } from '@/core/serverTime'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { findByAnyId } from '@/core/session/messageIndex'
import { messagesWith } from '@/core/session/storedMessages'
import { readItem, writeItem } from '@/core/storedItem'
import { areKeysFromFile, ownTextsKnownSince } from '@/crypto/keys/accountKeys'
import { workerEndSessions } from '@/crypto/keys/workerOperations'
import { omemo } from '@/crypto/manager/managerState'
import type { Element } from '@/xmpp/client/createXmppClient'
import { isRecoveryStanza } from '@/xmpp/receiving/envelope'

/*
 * Detects a backup that is in use on two devices: both have the same device id, and each incoming message can be
 * decrypted on only one of them. A device keeps the key of everything it sends, so a message with its own id and an
 * unknown key was sent by the other.
 */

/** The keys of older messages may have been dropped. */
const KEYS_KEPT_MS = 7 * 24 * 3_600_000
/** When a message was sent twice, because the browser died in between, only the later copy's key is known. */
const SECOND_COPY_MS = 30_000

const toldKey = (account: string) => `tremzor.omemo.sharedKeysTold:${account}`

const noticed = perAccount(() => ({ isBehind: false, isTold: false, sentHere: new Set<string>() }))

/** The message was decrypted with the key that was kept when this device sent it. */
export function noteSentHere({ attrs: { id } }: Element): void {
  if (id) noticed().sentHere.add(id)
}

/** A one-to-one message has this device's id, but an unknown key. `stamp`: its time in the archive. */
export function noteSentElsewhere(message: Element, stamp: number | undefined): void {
  const { account } = omemo
  const { id, to } = message.attrs
  const state = noticed()
  // Earlier versions kept no keys of what they said of calls.
  if (state.isTold || !id || isRecoveryStanza(message) || message.getChild('control', CONTROL_NS)) return
  if (findByAnyId(messagesWith(bareJid(to) || account), id).some(({ mine }) => mine)) return
  const known = Math.max(ownTextsKnownSince(account) ?? Infinity, serverNow() - KEYS_KEPT_MS, toldAt(account))
  if (stamp !== undefined && stamp <= known) return
  if (!state.isBehind) stopUsingOldSessions(account)
  state.isBehind = true
  const judge = () => {
    if (state.isTold || state !== noticed() || omemo.account !== account || state.sentHere.has(id)) return
    state.isTold = true
    log.warn('omemo', 'another device writes with the keys of this one', { id, stamp })
    tell(account)
  }
  if (stamp === undefined) judge()
  else setTimeout(judge, SECOND_COPY_MS)
}

/**
 * The other device may be this very one, before it was put back to an earlier day. Either way its sessions count keys as
 * unused that people have seen, and wouldn't open a second time.
 */
function stopUsingOldSessions(account: string): void {
  log.warn('omemo', 'texts were sent with these keys that are unknown here – sessions begin anew')
  workerEndSessions(account).catch((error: unknown) => log.warn('omemo', 'old sessions go on', error))
}

const toldAt = (account: string) => Number(readItem(toldKey(account))) || 0

function tell(account: string): void {
  writeItem(toldKey(account), String(serverNow())) // if not, the user is told again at the next start
  // Whoever has the password can put this device's id on a message of his own.
  const way = areKeysFromFile(account)
    ? 'Войдите заново на том, с которого его перенесли: там появится такая же кнопка.'
    : 'Его перенесли отсюда файлом. Войдите заново здесь. Если файл делали не вы, сначала попросите того, кто ведёт пространство, сменить пароль.'
  showToast(`Ключ этого устройства есть ещё у одного, и каждое читает только часть сообщений. ${way}`, {
    sticky: true,
    action: { label: 'Войти заново здесь', onClick: () => void signInAnew() },
  })
}

const QUESTION = `Войти заново на этом устройстве?

Оно получит новый ключ, как при первом входе. Переписка останется. Собеседники и другие ваши устройства должны будут подтвердить его отпечаток.`

async function signInAnew(): Promise<void> {
  if (!(await confirmAction(QUESTION, 'Войти заново'))) return
  try {
    const { beginWithNewKeys } = await loadPart(import('@/crypto/backup/replaceKeysInUse'))
    await beginWithNewKeys()
    showToast('Готово: у этого устройства свой ключ')
  } catch (error) {
    showFailure(error)
  }
}
