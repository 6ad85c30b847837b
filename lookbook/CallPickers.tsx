/*
 * Puts the screen picker and the sound output picker of a call on one card, fed with made-up
 * sources. Each button stores a key of the loader table, and the screen picker mounts with the
 * loader under that key. Starting, closing and stopping all clear the key, which unmounts it
 * again.
 */
import { useState } from 'react'
import { AudioOutputPicker } from '@/callui/pickers/AudioOutputPicker'
import { ScreenPicker } from '@/callui/pickers/ScreenPicker'
import type { DisplaySource } from '@/core/platform/bridgeTypes'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'

/**
 * Percent-encoding is needed because the quotes in the SVG and the `%` signs of `hsl()` would
 * otherwise break the data URL.
 */
const picture = (hue: number) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 9"><rect width="16" height="9" fill="hsl(${hue} 35% 25%)"/><rect x="2" y="1.5" width="8" height="5" fill="hsl(${hue} 30% 85%)"/></svg>`,
  )}`

/**
 * The window at index 3, "Заметки", has an empty thumbnail; the other windows take hues 0, 70, 140
 * and 280.
 */
const SOURCES: DisplaySource[] = [
  { id: '1', name: 'Экран 1', kind: 'screen', thumbnail: picture(215) },
  { id: '2', name: 'Экран 2', kind: 'screen', thumbnail: picture(150) },
  ...['Смета ремонта на весну – Таблицы', 'Письма', 'Музыка', 'Заметки', 'Карта'].map((name, at) => ({
    id: `w${at}`,
    name,
    kind: 'window' as const,
    thumbnail: at === 3 ? '' : picture(at * 70),
  })),
]

const LOADERS = {
  // A new promise is made on each call, so the rejection of `failed` arises only once its loader
  // is called, not while the module loads.
  list: () => Promise.resolve(SOURCES),
  // Never settles, so the picker stays in its waiting state until it is closed.
  loading: () => new Promise<never>(() => {}),
  failed: () => Promise.reject(new Error('no list')),
  browser: undefined,
}

/** What a call asks: which screen, and where the sound goes. */
export function CallPickers() {
  const [open, setOpen] = useState<keyof typeof LOADERS | null>(null)
  const close = () => setOpen(null)
  return (
    <Card title="Показ экрана и звук звонка">
      <div className="book-line">
        <Button onClick={() => setOpen('list')}>Экраны</Button>
        <Button onClick={() => setOpen('loading')}>Экраны загружаются</Button>
        <Button onClick={() => setOpen('failed')}>Экранов не получить</Button>
        <Button onClick={() => setOpen('browser')}>Экран выберет браузер</Button>
        <AudioOutputPicker />
      </div>
      {open && <ScreenPicker sound loadSources={LOADERS[open]} onStart={close} onClose={close} onStop={close} />}
    </Card>
  )
}
