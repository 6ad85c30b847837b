import { signal } from '@/core/signal'
import { shareHeldItems, takeHeldItem } from '@/core/storedItem'

/** What tabs tell each other, also where local storage is full. Each piece of news is about an account. */
type News = 'signed-out' | 'notes-written'

let channel: BroadcastChannel | undefined
const heard = signal<[news: News, account: string, saidAt?: number]>()

/** Told of what another tab said. */
export const onOtherTab = heard.subscribe

export function openTabChannel(): void {
  if (channel || typeof BroadcastChannel === 'undefined') return
  channel = new BroadcastChannel('tremzor')
  channel.addEventListener('message', ({ data }: MessageEvent<[News, string, number?]>) => heard.tell(...data))

  const items = new BroadcastChannel('tremzor-held-items')
  shareHeldItems((key, text) => items.postMessage([key, text]))
  items.addEventListener('message', ({ data }: MessageEvent<[string, string?]>) => takeHeldItem(...data))
}

export const tellOtherTabs = (news: News, account: string): void => channel?.postMessage([news, account, Date.now()])
