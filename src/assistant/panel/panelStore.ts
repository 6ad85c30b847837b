import { forgetVoiceOutcome, stopDictation } from '@/assistant/voice/voiceState'
import { observableStore } from '@/core/observableStore'

type PanelTab = 'ask' | 'settings'

interface PanelState {
  open: boolean
  tab: PanelTab
  /** A chirp sounds. */
  speaking: boolean
  /**
   * A spoken command for the panel, which takes it once. Hand it over with `setState`: `show`, `hide` and `setTab`
   * would end the dictation that may have just begun.
   */
  voiceDraft: string
  show: (tab?: PanelTab) => void
  hide: () => void
  setTab: (tab: PanelTab) => void
  setSpeaking: (speaking: boolean) => void
}

export const assistantPanelStore = observableStore<PanelState>((set, get) => ({
  open: false,
  tab: 'ask',
  speaking: false,
  voiceDraft: '',
  show: (tab = get().tab) => set({ open: true, tab }),
  hide() {
    stopDictation()
    forgetVoiceOutcome()
    set({ open: false, voiceDraft: '' })
  },
  setTab(tab) {
    if (tab !== 'ask') stopDictation()
    set({ tab })
  },
  setSpeaking: (speaking) => set({ speaking }),
}))
