import { createContext, type RefObject, useContext } from 'react'
import { useRecord } from '@/domvara/screen/useShuttle'
import { recordStore, type RecordStore } from '@/domvara/state/recordStore'
import type { ShuttleResult } from '@/domvara/state/shuttleResult'
import { joinChannel } from '@/domvara/ports'
import { channelHasPassword, type PasswordDuration } from '@/domvara/channels/channelPassword'
import { isMobileShell } from '@/core/platform/detect'

/** What the screen knows beside the household's record, as long as it is open. */
interface ViewFields {
  /** The report line. */
  said: { failed: boolean; message: string } | null
  /** The channel that asks for its password. */
  askedFor: string | null
  /** Typed and not sent yet. */
  message: string
  link: string
  password: string
  passwordTerm: PasswordDuration
  facing: 'user' | 'environment'
}

/** Puts the answer of an action on the report line: its refusal, or the text for its success. */
type Report = (answer: ShuttleResult | Promise<ShuttleResult>, success?: string, onSuccess?: () => void) => void

interface ScreenView {
  fields: RecordStore<ViewFields>
  report: Report
  join: (channelId: string, password?: string) => void
  /** Calls somebody in the message that is being written. */
  mention: (name: string) => void
  /** What scrolls. */
  page: RefObject<HTMLDivElement | null>
  messageField: RefObject<HTMLTextAreaElement | null>
  newChannelField: RefObject<HTMLInputElement | null>
}

export function newScreenView(): ScreenView {
  const fields = recordStore<ViewFields>({
    said: null,
    askedFor: null,
    message: '',
    link: '',
    password: '',
    passwordTerm: '1h',
    facing: isMobileShell() ? 'environment' : 'user',
  })
  const page: ScreenView['page'] = { current: null }
  const messageField: ScreenView['messageField'] = { current: null }
  const tell = (result: ShuttleResult, success?: string, onSuccess?: () => void) => {
    const message = result.ok ? success : result.message
    fields.set({ said: message ? { failed: !result.ok, message } : null })
    if (result.ok) onSuccess?.()
  }
  const report: Report = (answer, success, onSuccess) => {
    if (!(answer instanceof Promise)) return tell(answer, success, onSuccess)
    void answer.then((result) => tell(result, success, onSuccess))
  }
  return {
    fields,
    report,
    join(channelId, password = '') {
      if (!password && channelHasPassword(channelId)) return fields.set({ askedFor: channelId })
      report(joinChannel(channelId, password), undefined, () => {
        fields.set({ askedFor: null })
        if (page.current) page.current.scrollTop = 0 // on a phone the channel opens above its list
      })
    },
    mention(name) {
      const { message } = fields.get()
      fields.set({ message: `${message}${message === '' || message.endsWith(' ') ? '' : ' '}@${name} ` })
      messageField.current?.focus()
    },
    page,
    messageField,
    newChannelField: { current: null },
  }
}

export const ViewContext = createContext<ScreenView | null>(null)

export function useView(): ScreenView {
  const view = useContext(ViewContext)
  if (!view) throw new Error('Only inside the screen of the household')
  return view
}

/** One field with its setter, as `useState` gives it. */
export function useViewField<K extends keyof ViewFields>(name: K): [ViewFields[K], (value: ViewFields[K]) => void] {
  const { fields } = useView()
  return [useRecord(fields, (record) => record[name]), (value) => fields.set({ [name]: value })]
}
