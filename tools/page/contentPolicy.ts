import type { Plugin } from 'vite'

/** What the page may load and reach. Whatever isn't named is refused. */
const SOURCES = {
  'default-src': ["'none'"],
  'base-uri': ["'none'"],
  'script-src': ["'self'", "'wasm-unsafe-eval'"],
  'style-src': ["'self'", "'unsafe-inline'"],
  'img-src': ["'self'", 'data:', 'https:', 'blob:'],
  'media-src': ["'self'", 'https:', 'blob:', 'mediastream:'],
  'connect-src': ["'self'", 'http://127.0.0.1:*', 'http://localhost:*', 'https:', 'wss:', 'ws:', 'blob:', 'data:'],
  'font-src': ["'self'", 'data:'],
  'manifest-src': ["'self'"],
  'worker-src': ["'self'", 'blob:'],
}

/** Writes the policy into built pages. The development server's own scripts would break it. */
export const contentPolicy = (): Plugin => ({
  name: 'content-policy',
  apply: 'build',
  transformIndexHtml: () => [
    {
      tag: 'meta',
      injectTo: 'head-prepend',
      attrs: {
        'http-equiv': 'Content-Security-Policy',
        content: Object.entries(SOURCES)
          .map(([kind, sources]) => [kind, ...sources].join(' '))
          .join('; '),
      },
    },
  ],
})
