import { useState } from 'react'
import { userErrorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { type InspectedTransferCode, inspectTransferCode, sendHistoryTransfer } from '@/crypto/transfer/sendHistory'

type Phase =
  | { name: 'input' }
  | { name: 'confirm'; code: InspectedTransferCode }
  | { name: 'working' | 'error'; text: string }
  | { name: 'done'; text: string; partial: boolean }

/** How far a transfer is, from the code to the sent history. One that is on its way goes on when the dialog closes. */
export function useSendHistory() {
  const [phase, setPhase] = useState<Phase>({ name: 'input' })

  async function inspect(text: string): Promise<void> {
    setPhase({ name: 'working', text: 'Проверяю код…' })
    try {
      setPhase({ name: 'confirm', code: await inspectTransferCode(text) })
    } catch (error) {
      setPhase({ name: 'error', text: userErrorText(error) })
    }
  }

  function send(code: InspectedTransferCode, markVerified: boolean): void {
    setPhase({ name: 'working', text: 'Работаю…' })
    const callbacks = {
      onStatus: (text: string) => setPhase({ name: 'working', text }),
      onDone({ messages, partial }: { messages: number; partial: boolean }) {
        log.info('transfer', 'ui send done')
        const text = `Передано сообщений: ${messages}. Новое устройство получит их, пока открыт экран ожидания. Не получило – покажите код и повторите.`
        setPhase({ name: 'done', text, partial })
      },
      onError: (text: string) => setPhase({ name: 'error', text }),
    }
    void sendHistoryTransfer(code, { markVerified }, callbacks)
  }

  return { phase, inspect, send, backToInput: () => setPhase({ name: 'input' }) }
}
