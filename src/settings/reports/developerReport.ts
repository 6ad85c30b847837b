import { answerWithin } from '@/core/answerWithin'
import { APP_VERSION } from '@/core/config'
import { REPORT_URL } from '@/core/deployment'
import { log } from '@/core/log/logger'
import { redactLogData, redactLogText } from '@/core/log/redaction'
import { serializeLogData } from '@/core/log/serializeLogData'
import { detectPlatform } from '@/core/platform/detect'
import { useSession } from '@/core/session/sessionStore'
import { reportBody } from '@/settings/reports/reportBody'
import { verifyReportReceipt } from '@/settings/reports/reportReceipt'

const REPORT_KIND_LABELS = {
  call: 'Звонок',
  'video-call': 'Видеозвонок',
  omemo: 'Шифрование',
  media: 'Расшифровка файла',
  crash: 'Вылет приложения',
  settings: 'Параметры',
  push: 'Уведомления',
  app: 'Общий журнал',
}
export type ReportKind = keyof typeof REPORT_KIND_LABELS

export interface ReportRequest {
  kind: ReportKind
  title: string
  text: string
  extra?: Record<string, unknown>
  /** The program's log goes along. */
  withAppLog?: boolean
}

interface ReportResult {
  ok: boolean
  /** For the user. */
  error?: string
}

const LONGEST_TITLE = 200
const REPORT_TIMEOUT_MS = 15_000
const UNCONFIRMED = 'Сервер не подтвердил получение. Отчёт мог быть получен.'
const TOO_LATE = 'Сервер не подтвердил получение вовремя. Отчёт мог быть получен.'

function developerReport({ kind, title, text, extra = {}, withAppLog }: ReportRequest) {
  return {
    v: 1,
    user: useSession.getState().jid ?? 'не вошёл',
    kind,
    kindLabel: REPORT_KIND_LABELS[kind],
    title: redactLogText(title).slice(0, LONGEST_TITLE), // that of a crash is the failure's own text
    at: new Date().toISOString(),
    app: {
      version: document.documentElement.dataset.appVersion || APP_VERSION,
      platform: detectPlatform(),
      ua: navigator.userAgent || '?',
      lang: navigator.language || '?',
    },
    extra: redactLogData(serializeLogData(extra)),
    body: reportBody(text, withAppLog),
  }
}

async function post(kind: ReportKind, report: string, signal: AbortSignal): Promise<ReportResult> {
  const headers = { 'Content-Type': 'application/json' }
  const response = await fetch(REPORT_URL, { method: 'POST', headers, body: report, signal })
  if (response.ok)
    return (await verifyReportReceipt(response, signal, kind)) ? { ok: true } : { ok: false, error: UNCONFIRMED }
  if (response.status === 429) return { ok: false, error: 'Отчётов пришло слишком много, попробуйте позже' }
  return { ok: false, error: `Сервер ответил ${response.status}. Получение отчёта не подтверждено.` }
}

async function postDeveloperReport(request: ReportRequest): Promise<ReportResult> {
  const { kind } = request
  const report = JSON.stringify(developerReport(request))
  const controller = new AbortController()
  const answer = () =>
    post(kind, report, controller.signal).catch((): ReportResult => ({ ok: false, error: UNCONFIRMED }))
  const result = await answerWithin<ReportResult>(REPORT_TIMEOUT_MS, answer, { ok: false, error: TOO_LATE })
  if (result.ok) log.info('net', 'отчёт получен сервером', { kind })
  else {
    controller.abort() // whatever still comes is of no use
    log.warn('net', 'получение отчёта не подтверждено', { kind })
  }
  return result
}

/** Sends a diagnosis to the developers. Never fails: only a receipt of the service counts as success. */
export async function sendDevReport(request: ReportRequest): Promise<ReportResult> {
  try {
    return await postDeveloperReport(request)
  } catch (error) {
    log.warn('net', 'report not prepared', error)
    return { ok: false, error: 'Не удалось подготовить отчёт. Попробуйте снова.' }
  }
}
