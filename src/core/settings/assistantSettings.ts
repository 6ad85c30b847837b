export const ASSISTANT_VOICES = [
  { id: 'soft', name: 'Мягкий' },
  { id: 'crystal', name: 'Звонкий' },
  { id: 'cosmic', name: 'Сонный' },
  { id: 'curious', name: 'Любопытный' },
  { id: 'bubble', name: 'Пузырёк' },
] as const

export interface AssistantSettings {
  enabled: boolean
  /** Percent. */
  volume: number
  voice: (typeof ASSISTANT_VOICES)[number]['id']
  /** The companion on the computer's own desktop. */
  desktopEnabled: boolean
  desktopCorner: 'left' | 'right'
}

export const ASSISTANT_DEFAULTS: AssistantSettings = {
  enabled: true,
  volume: 25,
  voice: 'soft',
  desktopEnabled: false,
  desktopCorner: 'right',
}
