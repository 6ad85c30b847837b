import { act } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { useSettings } from '@/core/settings/settingsStore'
import { button, mount, send } from '@/look/testing/mount'
import { MediaDeviceSelect } from '@/settings/dialog/MediaDeviceSelect'
import { SettingsDialog } from '@/settings/dialog/SettingsDialog'
import { AdvancedSection } from '@/settings/sections/AdvancedSection'

let close = () => {}
beforeEach(() => useSettings.setState({ open: true, section: 'general', passportRelayUrl: '' }))
afterEach(() => {
  close()
  delete window.tremzorchat
})

const type = (field: HTMLInputElement, text: string) => {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text)
  send(field, new Event('input', { bubbles: true }))
}

test('a phone begins with its own section, a computer with the general one', async () => {
  close = mount(<SettingsDialog />)
  expect(useSettings.getState().section).toBe('device')
  close()
  window.tremzorchat = { platform: 'win32' }
  useSettings.setState({ section: 'general' })
  close = mount(<SettingsDialog />)
  expect(useSettings.getState().section).toBe('general')
  await act(async () => button('Чаты')?.click())
  expect(useSettings.getState().section).toBe('chats')
})

test('half an address of the relay is never written', () => {
  close = mount(<AdvancedSection />)
  const field = document.querySelector<HTMLInputElement>('[placeholder="https://…"]')!
  const stored = () => useSettings.getState().passportRelayUrl
  type(field, ' https://relay.test/a ')
  expect(stored()).toBe('')
  send(field, new FocusEvent('focusout', { bubbles: true }))
  expect(stored()).toBe('https://relay.test/a')
  type(field, 'https://relay.test/b')
  close()
  close = () => {}
  expect(stored()).toBe('https://relay.test/b')
})

test('a device that is unplugged stays chosen', () => {
  close = mount(<MediaDeviceSelect label="Камера" kind="videoinput" value="0123456789abcdef" onChange={() => {}} />)
  const select = document.querySelector('select')!
  expect(select.value).toBe('0123456789abcdef')
  expect([...select.options].map(({ text }) => text)).toEqual(['По умолчанию (системное)', '0123456789ab'])
})
