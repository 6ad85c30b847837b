import { createHash } from 'node:crypto'
import type { Plugin } from 'vite'

/**
 * The web page's worker. It answers no requests and claims no pages: it only lets a new version wait, and shows notices.
 * Its first line is another one in each build, or no browser would find a new version.
 */
const script = (build: string) => `// ${build}
addEventListener('message', ({ data }) => data === 'skipWaiting' && skipWaiting())
addEventListener('push', (event) =>
  event.waitUntil(
    registration.showNotification('Tremzor', { body: 'Новое сообщение', tag: 'message', renotify: true }),
  ),
)
addEventListener('notificationclick', (event) => {
  const { notification } = event
  notification.close()
  const open = clients.matchAll({ type: 'window', includeUncontrolled: true }).then((pages) => {
    for (const page of pages) page.postMessage({ pressed: notification.tag }) // whoever showed it knows what to do
    return pages.length > 0 ? pages[0].focus() : clients.openWindow('./')
  })
  event.waitUntil(open)
})
`

export const serviceWorker = (): Plugin => ({
  name: 'service-worker',
  apply: (_config, { command, mode }) => command === 'build' && mode === 'web',
  generateBundle(_options, bundle) {
    const files = Object.keys(bundle).toSorted().join('\n') // their names hold the hashes of their contents
    const build = createHash('sha256').update(files).digest('hex')
    this.emitFile({ type: 'asset', fileName: 'sw.js', source: script(build) })
  },
})
