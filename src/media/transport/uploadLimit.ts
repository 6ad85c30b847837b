import { perAccount } from '@/core/account/perAccount'
import { appConfig } from '@/core/config'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { megabytes } from '@/media/transport/uploadErrors'
import { xml } from '@/xmpp/client/createXmppClient'
import { getDomain, getXmpp } from '@/xmpp/client/sessionRuntime'

/** Undefined until the server was asked, null when it didn't tell. */
const known = perAccount((): { limit?: number | null } => ({}))

export const uploadServiceHost = (): string => `share.${getDomain() || appConfig.domain}`

/** The largest file that the server takes, if it is known already. */
export const cachedUploadLimit = (): number | null => known().limit ?? null

/** Asks once per login. Never rejects: without a known limit the server's own refusal decides. */
export async function fetchUploadLimit(): Promise<number | null> {
  const login = known()
  if (login.limit !== undefined) return login.limit
  login.limit = null
  const client = getXmpp()
  if (!client) return null
  try {
    const query = xml('query', { xmlns: NS.DISCO_INFO })
    const answer = await client.iqCaller.request(
      xml('iq', { type: 'get', to: uploadServiceHost(), id: makeId('upinfo') }, query),
    )
    const fields = (answer.getChild('query')?.getChildren('x') ?? []).flatMap((form) => form.getChildren('field'))
    const limit = fields
      .filter(({ attrs }) => attrs.var === 'max-file-size')
      .map((field) => Number(field.getChildText('value')))
      .find((value) => Number.isFinite(value) && value > 0)
    if (limit === undefined) log.info('upload', 'сервер не сообщил предел размера')
    else log.info('upload', 'предел сервера', { bytes: limit, size: megabytes(limit) })
    return (login.limit = limit ?? null)
  } catch (error) {
    log.warn('upload', 'не спросили предел размера', { error })
    return null
  }
}
