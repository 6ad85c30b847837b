import { expect, test } from 'vitest'
import { voicePrefs } from '@/cabinmedia/mixer/voicePrefs'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'

test('whoever was muted stays so while the line is lost and the room names nobody, unless the user presses', () => {
  useSettings.getState().patch({ cabinPeople: { 'boris@kavinta.test': { volume: 1, muted: true } } })
  const { setMucOccupant, setMucJoined, setReconnecting } = useSession.getState()
  const cabin = 'music-1@groups.kavinta.test'
  setMucOccupant(cabin, 'boris', true, 'boris@kavinta.test/pc')
  setMucJoined(cabin, true)
  const prefs = voicePrefs()
  expect(prefs.get('boris').muted).toBe(true)

  useSession.setState({ conn: 'online' })
  setReconnecting()
  expect(prefs.get('boris').muted).toBe(true)
  prefs.set('boris', { muted: false })
  expect(prefs.get('boris').muted).toBe(false)
  prefs.save()
  expect(useSettings.getState().cabinPeople).toEqual({})
})
