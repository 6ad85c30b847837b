import { lowerCaseRu } from '@/assistant/commands/foldRussian'
import { canUseVoice, voiceMissingText } from '@/assistant/voice/voiceSession'
import { type HelpTopic, helpTopics, helpTopicsFor } from '@/assistant/help/helpTopics'

interface HelpAnswer {
  text: string
  entry?: HelpTopic
  /** A joke below the answer. */
  aside?: string
}

const assistantJokes = [
  'Я маленький, зато помощь у меня с большой орбиты.',
  'Четыре антенны, а пульт всё равно теряется.',
  'Обещаю не прятать настройки. Почти. Они у меня в кармане.',
  'Улетел на минутку. Оказалось, это был полный виток.',
]

const SECRETS = /секрет|тайн|парол|исходник|переписк[уи] (?:друг|чуж)/u
const JOKES = /шут|юмор|анекдот/u
/** `\b` knows no Cyrillic. */
const NAMED = /(?<![\p{L}\p{N}])(?:тре|tre)(?![\p{L}\p{N}])/u
const DICTATION = /диктов|распозна|микрофон|хэй|хей|голосов\p{L}+ ввод/u
const GREETING = /^(?:привет(?:,? тре)?|тре,? привет|здравствуй(?:те)?(?:,? тре)?)[.!?…]*$/u
const SERIOUS = /оплат|деньг|опасн|потер|ошиб|безопас|удал|не работает/u

/** Answers what is no command. Null only for a blank question. */
export function answerHelpQuestion(question: string, jokeIndex: number, relay = false): HelpAnswer | null {
  const text = lowerCaseRu(question.trim())
  if (!text) return null
  const joke = assistantJokes[jokeIndex % assistantJokes.length] ?? assistantJokes[0]!
  if (SECRETS.test(text))
    return { text: 'Я помогаю по справке приложения. Доступа к паролям, ключам и перепискам у меня нет.' }
  if (JOKES.test(text)) return { text: joke }
  const named = NAMED.test(text)
  if (DICTATION.test(text) && (named || /диктов|хэй|хей/u.test(text)))
    return {
      text: canUseVoice()
        ? 'Нажмите микрофон рядом с полем «Напишите ТРЕ…» и дождитесь «Слушаю». Затем скажите фразу и отправьте распознанный текст. «Хэй ТРЕ» включается в «Настройках» ТРЕ.'
        : voiceMissingText(),
    }
  if (/твой голос|трю/u.test(text) || (named && /голос|звук|громк/u.test(text)))
    return { text: 'Тембр и громкость моих сигналов можно менять в «Настройках» → «Звуки ТРЕ».' }
  if (GREETING.test(text)) return { text: 'Привет! Слушаю вас.', aside: joke }
  return (
    topicAnswer(text, SERIOUS.test(text) ? undefined : joke, relay) ?? {
      text: 'Пока я отвечаю на вопросы о Tremzor и помогаю с действиями в приложении. Спросите о нужном разделе или задаче.',
    }
  )
}

const GENERAL_TOPIC = helpTopics[0]!.title

function topicAnswer(text: string, joke: string | undefined, relay: boolean): HelpAnswer | undefined {
  let best: HelpTopic | undefined
  let most = 0
  for (const topic of helpTopicsFor(relay)) {
    const score = topic.keywords.filter((keyword) => ` ${text}`.includes(keyword)).length
    const isCloser = score === most && topic.everyday && best?.title === GENERAL_TOPIC
    if (score > most || isCloser) [best, most] = [topic, score]
  }
  return best && { text: best.answer, entry: best, aside: best.factual ? undefined : joke }
}
