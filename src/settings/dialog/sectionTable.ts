import type { ComponentType } from 'react'
import { isMobileShell } from '@/core/platform/detect'
import type { SettingsSectionId } from '@/core/screens'
import type { IconName } from '@/look/icons/Icon'

interface SettingsSection {
  id: SettingsSectionId
  label: string
  icon: IconName
  load: () => Promise<ComponentType>
}

const general: SettingsSection = {
  id: 'general',
  label: 'Общие',
  icon: 'settings',
  load: async () => (await import('@/settings/sections/GeneralSection')).GeneralSection,
}
const device: SettingsSection = {
  id: 'device',
  label: 'Телефон',
  icon: 'settings',
  load: async () => (await import('@/settings/sections/DeviceSection')).DeviceSection,
}

const common: SettingsSection[] = [
  {
    id: 'look',
    label: 'Облик',
    icon: 'star',
    load: async () => (await import('@/settings/sections/LookSection')).LookSection,
  },
  {
    id: 'chats',
    label: 'Чаты',
    icon: 'chat',
    load: async () => (await import('@/settings/sections/ChatsSection')).ChatsSection,
  },
  {
    id: 'notifications',
    label: 'Уведомления',
    icon: 'mute',
    load: async () => (await import('@/settings/sections/NotificationsSection')).NotificationsSection,
  },
  {
    id: 'encryption',
    label: 'Шифрование',
    icon: 'lock',
    load: async () => (await import('@/settings/sections/EncryptionSection')).EncryptionSection,
  },
  {
    id: 'audio',
    label: 'Звук',
    icon: 'mic',
    load: async () => (await import('@/settings/sections/AudioSection')).AudioSection,
  },
  {
    id: 'video',
    label: 'Видео',
    icon: 'video',
    load: async () => (await import('@/settings/sections/VideoSection')).VideoSection,
  },
  {
    id: 'advanced',
    label: 'Расширенные',
    icon: 'edit',
    load: async () => (await import('@/settings/sections/AdvancedSection')).AdvancedSection,
  },
  {
    id: 'account',
    label: 'Учётные записи',
    icon: 'contact',
    load: async () => (await import('@/settings/sections/AccountSection')).AccountSection,
  },
  {
    id: 'logs',
    label: 'Логи',
    icon: 'more',
    load: async () => (await import('@/settings/sections/LogsSection')).LogsSection,
  },
  {
    id: 'geo',
    label: 'GPS',
    icon: 'globe',
    load: async () => (await import('@/settings/sections/GeoSection')).GeoSection,
  },
]

const phoneTable = [device, ...common]
const desktopTable = [general, ...common]

export const settingsSections = (): readonly SettingsSection[] => (isMobileShell() ? phoneTable : desktopTable)
