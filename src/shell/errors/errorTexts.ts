import type { LocalErrorArea, LocalErrorCode } from '@/core/log/errorJournal'
import { serviceTitles } from '@/core/serviceTitles'

export const errorAreaTitles: Record<LocalErrorArea, string> = {
  app: 'Приложение',
  passport: 'Паспорт',
  chats: 'Чаты',
  shuttle: serviceTitles.shuttle.title,
  vpn: serviceTitles.vpn.title,
  link: serviceTitles.link.title,
  zozazud: serviceTitles.zozazud.title,
  shop: serviceTitles.shop.title,
  sos: serviceTitles.sos.title,
  bay: serviceTitles.bay.title,
  partner: serviceTitles.partner.title,
  tre: 'ТРЕ',
}

export const errorCodeTexts: Record<LocalErrorCode, string> = {
  unexpected: 'Произошла ошибка приложения.',
  screen: 'Не удалось открыть вкладку.',
  connection: 'Соединение прервалось или не установилось.',
  encryption: 'Не удалось завершить операцию шифрования.',
  send: 'Не удалось отправить сообщение.',
  attachment: 'Не удалось передать или открыть вложение.',
  update: 'Не удалось проверить или загрузить обновление.',
  sync: 'Не удалось обновить данные.',
  external: 'Не удалось открыть внешний сервис.',
  storage: 'Не удалось прочитать или сохранить данные на устройстве.',
  import: 'Не удалось импортировать файлы.',
  export: 'Не удалось выгрузить данные.',
  start: 'Не удалось запустить операцию.',
  media: 'Не удалось начать или продолжить передачу звука или видео.',
  voice: 'Не удалось начать или продолжить распознавание речи.',
}

/** What the desktop shell's file tool was doing. */
export const bayOperationTitles: Record<string, string> = {
  conversion: 'Обработка файлов',
  components: 'Компоненты',
  watch: 'Автообработка папки',
  file: 'Скачай всё · Файл',
  video: 'Скачай всё · Видео',
  gallery: 'Скачай всё · Галерея',
  torrent: 'Скачай всё · Торрент',
}

export const bayErrorTexts: Record<string, string> = {
  engine: 'Не удалось подготовить или запустить инструмент.',
  helper: 'Не удалось подключить компонент для загрузки с сайта.',
  unsupported: 'Выбранный формат или тип ссылки не поддерживается.',
  login: 'Сайт запросил вход или подтверждение доступа.',
  'source-denied': 'Сервер отклонил запрос (HTTP 401 или 403).',
  'rate-limit': 'Сервер ограничил частоту запросов. Попробуйте позже.',
  region: 'Сайт сообщил, что материал недоступен в этом регионе.',
  'not-found': 'Материал недоступен. Возможно, он удалён или закрыт для просмотра.',
  formats: 'Инструмент не смог прочитать сведения о видео или найти доступный формат.',
  protected: 'Материал защищён от копирования.',
  network: 'Инструмент не смог связаться с сервером.',
  timeout: 'Истекло время ожидания.',
  disk: 'Не удалось прочитать или записать данные на диск.',
  limit: 'Загрузка превышает лимит в 20 ГБ.',
  response: 'Инструмент не вернул готовый результат.',
  selection: 'Проверьте выбранные файлы, папки или тип ссылки.',
}
