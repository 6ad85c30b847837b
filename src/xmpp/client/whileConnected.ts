import type { XmppClient } from '@/xmpp/client/createXmppClient'

/** The same promise, but it rejects when the connection is lost first, as no answer can come any more. */
export async function whileConnected<T>(client: XmppClient, answer: Promise<T>, lostText: string): Promise<T> {
  let onLost = () => {}
  const lost = new Promise<never>((_resolve, reject) => {
    onLost = () => reject(new Error(lostText))
    client.on('disconnect', onLost)
  })
  try {
    return await Promise.race([answer, lost])
  } finally {
    client.removeListener('disconnect', onLost)
  }
}
