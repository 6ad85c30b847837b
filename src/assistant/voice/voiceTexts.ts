import type { SpeechStage } from '@/assistant/voice/speechMessages'

export const voiceErrorTexts: Record<SpeechStage, string> = {
  engine: 'Голосовой модуль не запустился. Можно написать вопрос.',
  model: 'Не удалось загрузить русскую модель. Проверьте интернет и попробуйте снова.',
  decode: 'Не удалось распознать речь. Попробуйте ещё раз или напишите вопрос.',
}

export const progressText = (loaded: number, total: number): string =>
  `Загружаем русскую модель · ${total > 0 ? Math.floor((100 * loaded) / total) : 0}%`

const CONTROL = /(?!\s)\p{Cc}/gu

/** What was dictated, as one line. */
export const dictatedText = (text: string): string => text.normalize().replace(CONTROL, '').replace(/\s+/g, ' ').trim()
