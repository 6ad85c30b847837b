import { type FormEvent, useRef, useState } from 'react'
import { parseMusicLink, YANDEX_MUSIC_REFUSAL } from '@/cabinui/tresic/musicLink'
import { withMusic } from '@/cabinui/tresic/withMusic'
import { userErrorText } from '@/core/errorText'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import { loadMusicEngine } from '@/music/door'

interface AddMusicProps {
  /** Somebody else hosts: links are proposed to him. */
  proposing: boolean
  linkOpen: boolean
  onLinkOpen: (open: boolean) => void
}

/** A song from this device, or a link. */
export function AddMusic({ proposing, linkOpen, onLinkOpen }: AddMusicProps) {
  const files = useRef<HTMLInputElement>(null)
  return (
    <>
      <div className="tresic-buttons">
        <Button small icon="link" aria-expanded={linkOpen} onClick={() => onLinkOpen(!linkOpen)}>
          {proposing ? 'Предложить ссылку' : 'Вставить ссылку'}
        </Button>
        <Button small icon="file" onClick={() => files.current?.click()}>
          Файл с устройства
        </Button>
        <input
          ref={files}
          type="file"
          hidden
          multiple
          accept="audio/*,.mp3,.m4a,.flac,.wav,.ogg"
          aria-label="Файл с устройства"
          onChange={({ target }) => {
            const chosen = [...(target.files ?? [])]
            target.value = ''
            if (chosen.length > 0) withMusic((music) => music.addFiles(chosen))
          }}
        />
      </div>
      {linkOpen && <LinkForm proposing={proposing} onDone={() => onLinkOpen(false)} />}
    </>
  )
}

function LinkForm({ proposing, onDone }: { proposing: boolean; onDone: () => void }) {
  const [text, setText] = useState('')
  const [error, setError] = useState('')
  const [adding, setAdding] = useState(false)
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const link = parseMusicLink(text, proposing)
    if ('error' in link) return setError(link.error)
    setAdding(true)
    try {
      const { addFromUrl, controls } = await loadMusicEngine()
      await (link.kind === 'audio' ? addFromUrl(link.url) : controls.propose(link.url, link.url))
      onDone()
    } catch (failure) {
      setError(userErrorText(failure, 'Не удалось добавить ссылку'))
    } finally {
      setAdding(false)
    }
  }
  return (
    <form className="tresic-link" onSubmit={(event) => void submit(event)}>
      <Field
        label="Ссылка на музыку"
        hideLabel
        placeholder="https://…"
        inputMode="url"
        autoFocus
        value={text}
        disabled={adding}
        error={error}
        hint={YANDEX_MUSIC_REFUSAL}
        onChange={({ target }) => {
          setText(target.value)
          setError('')
        }}
      />
      <Button type="submit" busy={adding} disabled={!text.trim()}>
        {proposing ? 'Предложить' : 'Добавить'}
      </Button>
    </form>
  )
}
