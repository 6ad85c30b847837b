import { userErrorText } from '@/core/errorText'
import { observableStore } from '@/core/observableStore'
import { resolveTelegramBotToken } from '@/core/settings/settingsStore'
import { importBlobsAsPack, importFilesAsPack } from '@/media/stickers/stickerPacks'
import { fetchTelegramStickerPack, parseTelegramStickerLink, TELEGRAM_LINK_HOST } from '@/media/stickers/telegramPacks'

interface StickerImport {
  busy: boolean
  progress: string
  error: string
}

const IDLE: StickerImport = { busy: false, progress: '', error: '' }

/** The one import that runs. It goes on when its form is closed. */
export const useStickerImport = observableStore<StickerImport>(() => IDLE)

const showProgress = (progress: string) => useStickerImport.setState({ progress })

/** Answers whether a new pack is there. */
async function runImport(work: () => Promise<unknown>): Promise<boolean> {
  useStickerImport.setState({ ...IDLE, busy: true })
  try {
    await work()
    useStickerImport.setState(IDLE)
    return true
  } catch (error) {
    useStickerImport.setState({ ...IDLE, error: userErrorText(error) })
    return false
  }
}

export const importTelegramPack = (link: string, title: string): Promise<boolean> =>
  runImport(async () => {
    if (!link.trim()) throw new Error(`Вставь ссылку ${TELEGRAM_LINK_HOST}/addstickers/… или short name пака`)
    const token = resolveTelegramBotToken()
    if (!token) throw new Error('Нет токена бота для стикеров. Укажи его в Параметры → Стикеры.')
    showProgress('Загрузка пака…')
    const pack = await fetchTelegramStickerPack(link, token, (done, total) => showProgress(`Стикеры ${done}/${total}…`))
    await importBlobsAsPack(title.trim() || pack.title, pack.stickers, { tgShortName: pack.shortName })
  })

/** The link makes the files a copy of that Telegram pack. */
export const importStickerFiles = (files: readonly File[], link: string, title: string): Promise<boolean> =>
  runImport(async () => {
    const tgShortName = parseTelegramStickerLink(link)
    const firstName = files[0]?.name.replace(/\.[^.]+$/, '')
    await importFilesAsPack(title.trim() || tgShortName || firstName || 'Стикеры', files, { tgShortName })
  })
