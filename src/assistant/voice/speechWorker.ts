import { loadVoiceModel } from '@/assistant/voice/loadModel'
import { speechRecognition } from '@/assistant/voice/recognition'
import { loadSpeechEngine } from '@/assistant/voice/speechEngine'
import type { FromSpeechWorker, ToSpeechWorker } from '@/assistant/voice/speechMessages'

const take = speechRecognition((message: FromSpeechWorker) => postMessage(message), {
  loadEngine: loadSpeechEngine,
  loadModel: loadVoiceModel,
})
addEventListener('message', ({ data }: MessageEvent<ToSpeechWorker>) => take(data))
