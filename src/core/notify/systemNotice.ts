import { detectPlatform, looksLikePhone } from '@/core/platform/detect'

/** What a press does on those that the page's worker showed for this page, by their tag. */
const presses = new Map<string, () => void>()

/** The worker tells all pages: another one may belong to another account. */
function takePress({ data }: MessageEvent<{ pressed: string }>): void {
  const press = presses.get(data.pressed)
  presses.delete(data.pressed)
  press?.()
}

/** None where the browser has no worker for the page, or refuses to tell. */
async function workerRegistration(): Promise<ServiceWorkerRegistration | undefined> {
  if (!('serviceWorker' in navigator)) return undefined
  return navigator.serviceWorker.getRegistration().catch(() => undefined)
}

async function workerNotices(tag?: string): Promise<Notification[]> {
  const registration: Partial<ServiceWorkerRegistration> | undefined = await workerRegistration()
  return (await registration?.getNotifications?.({ tag })) ?? [] // a tab on an iPhone knows of none
}

/** Those of one tag, or all: they outlive the page that asked for them. */
export async function closeWorkerNotices(tag?: string): Promise<void> {
  if (tag === undefined) presses.clear()
  else presses.delete(tag)
  for (const notice of await workerNotices(tag)) notice.close()
}

/** Those whose tags begin so and that an earlier page has left. */
export async function closeLeftNotices(start: string): Promise<void> {
  for (const notice of await workerNotices())
    if (notice.tag.startsWith(start) && !presses.has(notice.tag)) notice.close()
}

type Notice = [title: string, options: NotificationOptions, onPress: () => void]

async function showByWorker(...[title, options, onPress]: Notice): Promise<(() => void) | undefined> {
  const registration = await workerRegistration()
  if (!registration) return undefined
  const { tag = '' } = options
  navigator.serviceWorker.addEventListener('message', takePress)
  presses.set(tag, onPress)
  await registration.showNotification(title, options)
  return () => void closeWorkerNotices(tag)
}

function showByPage(...[title, options, onPress]: Notice): () => void {
  const notice = new Notification(title, options)
  notice.addEventListener('click', () => {
    onPress()
    notice.close()
  })
  return () => notice.close()
}

/** Lets the system show a notice. The answer takes it away again. Rejects where neither way works. */
export async function showSystemNotice(...notice: Notice): Promise<() => void> {
  const onPhone = detectPlatform() === 'web' && looksLikePhone() // its browsers leave that to the worker
  if (!onPhone) {
    try {
      return showByPage(...notice)
    } catch {
      // The worker may be allowed to.
    }
  }
  return (await showByWorker(...notice)) ?? showByPage(...notice)
}
