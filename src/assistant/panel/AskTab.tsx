import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { isAssistantAccountActive, useAssistantAccount } from '@/assistant/account'
import { MemoryPanel } from '@/assistant/memory/MemoryPanel'
import { DraftFromNoteTask } from '@/assistant/notes/DraftFromNoteTask'
import { closeNoteDraft, noteDraftStore } from '@/assistant/notes/noteDraft'
import { NoteDictationForm } from '@/assistant/notes/NoteDictationForm'
import { actionLabel, openItem, openTarget, teachPhrase } from '@/assistant/panel/actions'
import { guideText, submitQuestion } from '@/assistant/panel/answerQuestion'
import {
  type ActionButton,
  type AssistantAnswer,
  conversation,
  editQuestion,
  QUESTION_MAX_CHARS,
} from '@/assistant/panel/conversation'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import { PhrasesPanel } from '@/assistant/phrases/PhrasesPanel'
import { FocusTimerCard } from '@/assistant/timers/FocusTimerCard'
import { focusTimerStore } from '@/assistant/timers/focusTimer'
import { TimerList } from '@/assistant/timers/TimerList'
import { VoiceButton } from '@/assistant/voice/VoiceButton'
import { loadPart } from '@/core/partMissing'
import { useMobileShell } from '@/core/platform/useMobileShell'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'

/** A key in the question field draws that field alone. */
const withoutQuestion = ({ question: _typed, pose: _pose, ...rest }: ReturnType<typeof conversation.getState>) => rest

/** The conversation, what a command opened below it, and the field for the next question. */
export function AskTab() {
  const talk = useRef<HTMLDivElement>(null)
  const current = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const { turn, answer, phraseDraft, draftTask, memoryShown, timerListRequest } = conversation(
    useShallow(withoutQuestion),
  )
  const noteId = noteDraftStore(({ draft }) => draft?.id)
  const mobile = useMobileShell()
  // The button that was pressed may be gone: one goes on typing.
  useLayoutEffect(() => {
    if (!mobile && document.activeElement === document.body) field.current?.focus()
  }, [answer, mobile])
  // To the end, but a long form must not push the answer that it belongs to out of sight.
  useLayoutEffect(() => {
    const area = talk.current
    if (!area) return
    area.scrollTop = Math.min(area.scrollHeight, current.current?.offsetTop ?? area.scrollHeight)
    // A small form that wants a text may stand below a note that is being written.
    const form = document.activeElement?.closest('form')
    if (form && area.contains(form)) form.scrollIntoView({ block: 'nearest' })
  }, [turn, answer, phraseDraft, draftTask, memoryShown, timerListRequest, noteId])
  return (
    <>
      <div ref={talk} className="assistant-talk">
        <section className="assistant-turns" aria-label="Переписка с ТРЕ">
          <History />
          <div ref={current} className="assistant-turns">
            {turn ? <p className="assistant-asked">{turn.question}</p> : <p className="assistant-hint">{guideText}</p>}
            {answer && <CurrentAnswer answer={answer} />}
          </div>
        </section>
        <OpenForms />
      </div>
      <QuestionForm field={field} />
    </>
  )
}

function History() {
  const history = conversation((talk) => talk.history)
  return history.map(({ id, question, answer }) => (
    <div key={id} className="assistant-turns">
      <p className="assistant-asked">{question}</p>
      {answer && <AnswerText answer={answer} />}
    </div>
  ))
}

const AnswerText = ({ answer: { text, aside }, children }: { answer: AssistantAnswer; children?: ReactNode }) => (
  <div className="assistant-answer">
    <p>{text}</p>
    {aside && <p className="assistant-hint">{aside}</p>}
    {children}
  </div>
)

function CurrentAnswer({ answer }: { answer: AssistantAnswer }) {
  const account = useAssistantAccount()
  const buttons = conversation((talk) => talk.buttons)
  const { entry } = answer
  return (
    <div role="status">
      <AnswerText answer={answer}>
        {buttons.map((button) => (
          <AnswerAction key={button.key} button={button} account={account} />
        ))}
        {entry && (
          <Button small onClick={() => openTarget(entry.target, account)}>
            {`Открыть: ${entry.title} →`}
          </Button>
        )}
      </AnswerText>
    </div>
  )
}

function AnswerAction({ button, account }: { button: ActionButton; account: string | null }) {
  const { label, phrase, disabled, run } = button
  return (
    <div className="assistant-action">
      <Button small disabled={disabled} title={label} onClick={run}>
        <span className="ui-cut">{label}</span> →
      </Button>
      {account && phrase && (
        <Button
          small
          kind="plain"
          aria-label={`Запомнить фразу для действия ${label}`}
          onClick={() => teachPhrase(phrase, account)}
        >
          Запомнить фразу
        </Button>
      )}
    </div>
  )
}

const hidePanel = () => assistantPanelStore.getState().hide()
const closeDraftTask = () => conversation.setState({ draftTask: null })

function OpenForms() {
  const account = useAssistantAccount()
  const { turn, phraseDraft, draftTask, memoryRequest, memoryShown, timerListRequest } = conversation(
    useShallow(withoutQuestion),
  )
  const focusing = focusTimerStore(({ timer }) => timer.kind !== 'idle')
  const isCurrent = () => isAssistantAccountActive(account)
  return (
    <>
      <NewNote account={account} />
      {account && draftTask && (
        <DraftFromNoteTask
          key={draftTask.id}
          jid={account}
          isCurrent={isCurrent}
          onClose={closeDraftTask}
          onOpen={() => {
            closeDraftTask()
            hidePanel()
          }}
        />
      )}
      {account && (
        <PhrasesPanel
          key={`phrases of ${turn?.id}`}
          jid={account}
          draft={phraseDraft}
          isCurrent={isCurrent}
          labelFor={(action) => actionLabel(action, account)}
          onDone={() => conversation.setState({ phraseDraft: null })}
          manage={false}
        />
      )}
      {account && memoryShown && (
        <MemoryPanel
          jid={account}
          suggestedText={memoryRequest && !memoryRequest.showList ? memoryRequest.text : null}
          showList={memoryRequest?.showList ?? false}
          isCurrent={isCurrent}
          onDone={() => conversation.setState({ memoryRequest: null })}
        />
      )}
      {timerListRequest > 0 && <TimerList key={`timers of ${account}`} jid={account} openRequest={timerListRequest} />}
      {focusing && <FocusTimerCard />}
    </>
  )
}

function NewNote({ account }: { account: string | null }) {
  const draft = noteDraftStore((note) => note.draft)
  if (!draft) return null
  const isCurrent = () => {
    const { open, tab } = assistantPanelStore.getState()
    return open && tab === 'ask' && isAssistantAccountActive(account)
  }
  const save = async (note: { title: string; body: string }, stillCurrent: () => boolean) => {
    const { createNoteFromTre } = await loadPart(import('@/assistant/notes/createNote'))
    const created = await createNoteFromTre(account, note.title, note.body, stillCurrent)
    if ('error' in created) return created.error
    closeNoteDraft() // also when the panel was closed meanwhile: the text is saved
    if (stillCurrent()) openItem('note', created.id, account)
    return ''
  }
  return <NoteDictationForm key={draft.id} draft={draft} isCurrent={isCurrent} onSave={save} onClose={closeNoteDraft} />
}

function QuestionForm({ field }: { field: RefObject<HTMLInputElement | null> }) {
  const question = conversation((talk) => talk.question)
  const writesNote = noteDraftStore(({ draft }) => draft !== null)
  return (
    <form
      className="assistant-question"
      onSubmit={(event) => {
        event.preventDefault()
        submitQuestion()
      }}
    >
      <Field
        ref={field}
        label="Вопрос или команда ТРЕ"
        hideLabel
        placeholder="Напишите ТРЕ…"
        maxLength={QUESTION_MAX_CHARS}
        autoComplete="off"
        enterKeyHint="send"
        value={question}
        onChange={(event) => editQuestion(event.target.value)}
      />
      {!writesNote && <VoiceButton mode="dictation" />}
      <IconButton icon="send" label="Спросить" type="submit" disabled={!question.trim()} />
    </form>
  )
}
