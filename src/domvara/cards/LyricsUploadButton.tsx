import { FileButton } from '@/domvara/cards/FileButton'
import { setTrackLyrics } from '@/domvara/player/lyrics'
import { useView } from '@/domvara/screen/screenView'
import { useBusy } from '@/look/controls/useBusy'

/** Gives a track its text for karaoke. */
export function LyricsUploadButton({ trackId, hasLyrics }: { trackId: string; hasLyrics: boolean }) {
  const { report } = useView()
  const [busy, watch] = useBusy()
  return (
    <FileButton
      small
      label="Файл текста LRC"
      accept=".lrc,text/plain"
      busy={busy}
      onFile={(file) => report(watch(setTrackLyrics(trackId, file)), 'Текст для караоке у всех в каюте.')}
    >
      {hasLyrics ? 'Текст ✓' : 'Текст (LRC)'}
    </FileButton>
  )
}
