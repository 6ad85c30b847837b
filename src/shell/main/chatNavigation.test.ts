import { expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { openDomvaraMap, usePeopleMap } from '@/media/map/peopleMap'
import { showNotifiedChat } from '@/shell/main/chatNavigation'

test('the chat of a pressed notification does not open behind the settings or the map', () => {
  useSession.setState({ jid: 'anna@kavinta.test' })
  useSession.getState().setContacts([{ jid: 'boris@kavinta.test', name: 'Борис' }])
  useSettings.getState().setOpen(true)
  openDomvaraMap()
  showNotifiedChat('boris@kavinta.test')
  expect(useSession.getState().activeJid).toBe('boris@kavinta.test')
  expect([useSettings.getState().open, usePeopleMap.getState()]).toEqual([false, false])
})
