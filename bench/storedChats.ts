import { conversationKey } from '@/core/jid'
import { connectRaw } from '../e2e/support/rawClient'
import { domain } from '../space/server'
import { anna, annasAddress, type Sitting } from './desk'
import { untilMarker } from './probes'

/** Ordinary talk, a text every ten minutes. */
function conversation(peer: string, length: number, end: number): object[] {
  return Array.from({ length }, (_, n) => {
    const mine = n % 3 === 0
    const id = crypto.randomUUID()
    const age = length - n
    return {
      id,
      originId: id,
      from: mine ? annasAddress : peer,
      to: mine ? peer : annasAddress,
      body: `Запись ${age} с конца. ${'О погоде и о делах. '.repeat(age % 5)}`.trim(),
      ts: end - age * 600_000,
      mine,
      mediaKind: 'text',
      encrypted: true,
      stanzaIds: [{ by: annasAddress, id: crypto.randomUUID() }],
      ...(mine ? { receipt: 'displayed' } : { authenticatedSender: peer }),
    }
  })
}

/** How the newest text of every stored chat begins. */
export const NEWEST_TEXT = 'Запись 1 с конца.'

/** Gives Anna these contacts, each with that many stored messages, and lets her program see them once. */
export async function storeChats({ space, files, run }: Sitting, lengths: Record<string, number>): Promise<void> {
  const raw = await connectRaw(space, anna)
  for (const [place, [name, length]] of Object.entries(lengths).entries()) {
    const peer = `${name}@${domain}`
    await raw.iq('set', `<query xmlns="jabber:iq:roster"><item jid="${peer}"/></query>`)
    const end = Date.now() - place * 6 * 3_600_000
    if (length > 0) files.historyPut(annasAddress, conversationKey(annasAddress, peer), conversation(peer, length, end))
  }
  raw.close()
  await run(({ page }) => untilMarker(page, 'MAM_CATCHUP_DONE'))
}
