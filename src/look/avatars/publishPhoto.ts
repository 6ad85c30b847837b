import { fromBase64 } from '@/core/bytes'
import { useSession } from '@/core/session/sessionStore'
import { saveCachedAvatar } from '@/look/avatars/avatarCache'
import { AvatarError, isAvatarJid, pngBase64, sha1Hex } from '@/look/avatars/avatarImage'
import { AVATAR_DATA, AVATAR_METADATA, publishAvatarNode } from '@/look/avatars/avatarNodes'
import { avatarRun, isAvatarRunCurrent, keepNewest, storeAvatar, takeToken } from '@/look/avatars/avatarRun'
import { fetchIfChanged } from '@/look/avatars/avatarSync'
import { type AvatarCrop, renderAvatarPng } from '@/look/avatars/photoCrop'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** Publishes the picture first and names it afterwards: nobody is told of a photo that isn't there. */
async function publish(client: XmppClient, dataUrl: string | null, check: () => void): Promise<string> {
  if (dataUrl === null) {
    const empty = xml('metadata', { xmlns: AVATAR_METADATA })
    await publishAvatarNode(client, AVATAR_METADATA, 'current', empty, check)
    return ''
  }
  const base64 = pngBase64(dataUrl)
  const png = fromBase64(base64)
  const id = await sha1Hex(png)
  const data = xml('data', { xmlns: AVATAR_DATA }, base64)
  await publishAvatarNode(client, AVATAR_DATA, id, data, check)
  const info = xml('info', { id, bytes: String(png.length), type: 'image/png' })
  await publishAvatarNode(client, AVATAR_METADATA, id, xml('metadata', { xmlns: AVATAR_METADATA }, info), check)
  return id
}

async function setProfilePhoto(file: File | null, crop?: Partial<AvatarCrop>): Promise<void> {
  const run = avatarRun()
  const client = getXmpp()
  const fullJid = useSession.getState().jid
  const isCurrent = () => isAvatarRunCurrent(run, client ?? undefined) && useSession.getState().jid === fullJid
  const check = () => {
    if (!isCurrent()) throw new Error('AVATAR_ACCOUNT_CHANGED')
  }
  if (!client || !isCurrent() || !isAvatarJid(run.owner))
    throw new AvatarError('Для изменения фото подключитесь к пространству.')
  if (run.publishing) throw new AvatarError('Фото уже сохраняется.')

  run.publishing = true
  takeToken(run, run.owner)
  try {
    const dataUrl = file && (await renderAvatarPng(file, crop))
    const id = await publish(client, dataUrl, check)
    const record = { id, dataUrl, updatedAt: Date.now() }
    takeToken(run, run.owner)
    storeAvatar(run, run.owner, record)
    keepNewest(run.asked, run.owner, record.updatedAt)
    await saveCachedAvatar(run.owner, run.owner, record)
  } catch (error) {
    if (error instanceof AvatarError) throw error
    throw new AvatarError(
      isCurrent()
        ? 'Не удалось сохранить фото с доступом только для контактов. Проверьте связь и повторите.'
        : 'Аккаунт или соединение изменились. Фото не подтверждено; подключитесь и повторите.',
      { cause: error },
    )
  } finally {
    run.publishing = false
    void fetchIfChanged(run, run.owner)
  }
}

/** Shows the contacts a new photo. Rejects with an `AvatarError` to show. */
export const setOwnAvatar = (file: File, crop?: Partial<AvatarCrop>): Promise<void> => setProfilePhoto(file, crop)
/** Takes the photo back. Rejects like `setOwnAvatar`. */
export const removeOwnAvatar = (): Promise<void> => setProfilePhoto(null)
