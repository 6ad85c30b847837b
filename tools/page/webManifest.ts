/*
 * Makes the built web page installable: emits a manifest and the icons it names, drawn at their
 * full size, and links both from the page's head. One function names the icon files for the
 * manifest, the emitted files and the link, so the three can't drift apart.
 */
import type { Plugin } from 'vite'
import { planetPng } from './planetIcon.ts'

/**
 * The first size is also the one linked as apple-touch-icon, so the order matters.
 */
const SIZES = [192, 512]
const BACKGROUND = '#080909'
const fileOf = (size: number) => `icon-planet-${size}.png`

const manifest = {
  name: 'Tremzor',
  short_name: 'Tremzor',
  lang: 'ru',
  start_url: './',
  display: 'standalone',
  background_color: BACKGROUND,
  theme_color: BACKGROUND,
  icons: SIZES.map((size) => ({ src: fileOf(size), sizes: `${size}x${size}`, type: 'image/png' })),
}

const link = (rel: string, href: string) => ({ tag: 'link', injectTo: 'head' as const, attrs: { rel, href } })

/** Lets people install the web page; without it an iPhone delivers no notifications. */
export const webManifest = (): Plugin => ({
  name: 'web-manifest',
  apply: (_config, { command, mode }) => command === 'build' && mode === 'web',
  generateBundle() {
    this.emitFile({ type: 'asset', fileName: 'manifest.webmanifest', source: JSON.stringify(manifest) })
    for (const size of SIZES) this.emitFile({ type: 'asset', fileName: fileOf(size), source: planetPng(size) })
  },
  transformIndexHtml: () => [
    link('manifest', './manifest.webmanifest'),
    link('apple-touch-icon', `./${fileOf(SIZES[0]!)}`),
  ],
})
