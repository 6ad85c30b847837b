import { assistantAccount, isAssistantAccountActive } from '@/assistant/account'
import type { AssistantAction } from '@/assistant/commands/assistantIntent'
import type { HelpTopic } from '@/assistant/help/helpTopics'
import { dropEmptyNoteDraft } from '@/assistant/notes/noteDraft'
import { assistantPanelStore } from '@/assistant/panel/panelStore'
import type { AssistantPose } from '@/assistant/robot/AssistantRobot'
import { forgetVoiceOutcome } from '@/assistant/voice/voiceState'
import { observableStore } from '@/core/observableStore'

export const QUESTION_MAX_CHARS = 300
const MOST_TURNS = 15

export interface ActionButton {
  key: string
  label: string
  /** What a phrase of the user's own may do too. */
  phrase?: AssistantAction
  /** Belongs to its question: it can't be pressed any more once the next one is typed. */
  forThisTurn?: true
  disabled?: true
  run: () => void
}

export interface AssistantAnswer {
  text: string
  /** Only says that the answer is on its way. */
  pending?: boolean
  /** A second line. */
  aside?: string
  /** The help topic that it came from. */
  entry?: HelpTopic
}

interface Turn {
  id: number
  question: string
}

interface AssistantTurn extends Turn {
  answer?: AssistantAnswer
}

/** What a question opens below its answer, until the next one. */
interface TurnForms {
  /** An action that the user teaches. */
  phraseDraft: { action: AssistantAction; label: string } | null
  /** Its text lies in `messageDraftStore`. */
  draftTask: { id: number } | null
  memoryRequest: { text: string; showList: boolean } | null
  memoryShown: boolean
  /** 0 hides the list of timers; each increase opens it again. */
  timerListRequest: number
}

interface Conversation extends TurnForms {
  /** The text in the question field. */
  question: string
  turn: Turn | null
  answer: AssistantAnswer | null
  buttons: readonly ActionButton[]
  /** Oldest first. */
  history: readonly AssistantTurn[]
  pose: AssistantPose
}

const noForms: TurnForms = {
  phraseDraft: null,
  draftTask: null,
  memoryRequest: null,
  memoryShown: false,
  timerListRequest: 0,
}
const empty: Conversation = {
  ...noForms,
  question: '',
  turn: null,
  answer: null,
  buttons: [],
  history: [],
  pose: 'idle',
}

/** What the user and the assistant said. It outlives the open panel, but no account and no page. */
export const conversation = observableStore<Conversation>(() => empty)

/** Grows with whatever makes earlier work outdated. */
let newest = 0

/** The turns before the next question. A pending answer will never come. */
function archived(): readonly AssistantTurn[] {
  const { history, turn, answer } = conversation.getState()
  if (!turn) return history
  return [...history, { ...turn, answer: answer?.pending ? undefined : (answer ?? undefined) }].slice(-MOST_TURNS)
}

/** Whether the work of this moment still counts: ask again after each wait. */
function currentTurn(): () => boolean {
  const id = newest
  const account = assistantAccount()
  return () => id === newest && assistantPanelStore.getState().open && isAssistantAccountActive(account)
}

/** Puts a question; everything of the one before goes. */
export function beginTurn(question: string): () => boolean {
  const history = archived()
  dropEmptyNoteDraft()
  forgetVoiceOutcome()
  const turn = { id: ++newest, question }
  conversation.setState({ ...noForms, history, turn, answer: null, buttons: [], question: '' })
  return currentTurn()
}

export function showAnswer(text: string, buttons: readonly ActionButton[] = [], pose: AssistantPose = 'result'): void {
  conversation.setState({ answer: { text, pending: pose === 'search' }, buttons, pose })
}

export const clarify = (text: string): void => showAnswer(text, [], 'clarify')

/** An answer of its own: what still runs for the question comes too late. */
export function showFinalAnswer(answer: AssistantAnswer, pose: AssistantPose): void {
  newest++
  conversation.setState({ answer, buttons: [], phraseDraft: null, pose })
}

/** Instead of an answer, a form below. */
export function showForms(forms: Partial<TurnForms>): void {
  conversation.setState({ answer: null, buttons: [], pose: 'attention', ...forms })
}

export const turnId = (): number => newest

function outdated(): Pick<Conversation, 'answer' | 'buttons'> {
  const { answer, pose, buttons } = conversation.getState()
  if (pose === 'search') return { answer: null, buttons: [] }
  if (!buttons.some(({ forThisTurn, disabled }) => forThisTurn && !disabled)) return { answer, buttons }
  return { answer, buttons: buttons.map((button) => (button.forThisTurn ? { ...button, disabled: true } : button)) }
}

export function editQuestion(question: string): void {
  newest++
  conversation.setState({
    ...outdated(),
    phraseDraft: null,
    question: question.slice(0, QUESTION_MAX_CHARS),
    pose: question.trim() ? 'attention' : 'idle',
  })
}

/** A spoken command waits in the field until the user sends it. */
export function fillQuestion(question: string): void {
  editQuestion(question)
  conversation.setState({ ...noForms, buttons: [] })
}

/** Texts stay for the next opening, and a message that is being made; the rest would speak of a moment that is gone. */
export function restConversation(): void {
  newest++
  const { answer, draftTask } = conversation.getState()
  conversation.setState({ ...noForms, draftTask, answer: answer?.pending ? null : answer, buttons: [] })
}

export function forgetConversation(): void {
  newest++
  conversation.setState(empty, true)
}
