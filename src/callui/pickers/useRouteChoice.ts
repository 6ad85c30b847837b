import { useEffect, useEffectEvent, useState } from 'react'
import {
  type CallRouteState,
  getCallRouteState,
  onCallAudioChange,
  refreshCallRoute,
  resetCallRoute,
  type RouteWord,
  setCallRoute,
  toRouteWord,
} from '@/calls/sound/callRoute'
import { requestGeneration } from '@/core/requestGeneration'

const CONFIRM_WITHIN_MS = 12_000
const CHECK_HEADSET = 'Проверьте подключение наушников и доступ Bluetooth.'

const currentWord = ({ route }: CallRouteState) => toRouteWord(route)

/** Where the sound goes, and the way to lead it elsewhere: a headset may take seconds to answer. */
export function useRouteChoice() {
  const [route, setRoute] = useState(getCallRouteState)
  const [notice, setNotice] = useState('')
  /** Asked for and not there yet; null stands for the automatic choice. */
  const [target, setTarget] = useState<RouteWord | null>()
  const [request] = useState(requestGeneration)

  const settle = (text = '') => {
    setTarget(undefined)
    setNotice(text)
  }
  const onChange = useEffectEvent(() => {
    const state = getCallRouteState()
    setRoute(state)
    if (target && currentWord(state) === target) settle()
  })
  useEffect(() => onCallAudioChange(() => onChange()), [])
  useEffect(() => request.retire, [request])

  const confirming = Boolean(target) && notice !== ''
  const giveUp = useEffectEvent(() => {
    setRoute(getCallRouteState())
    settle(`Устройство не подтвердило переключение. ${CHECK_HEADSET}`)
  })
  useEffect(() => {
    if (!confirming) return undefined
    const timer = setTimeout(() => giveUp(), CONFIRM_WITHIN_MS)
    return () => clearTimeout(timer)
  }, [confirming, target])

  const choose = async (word: RouteWord | null) => {
    const isCurrent = request.begin()
    setTarget(word)
    setNotice('')
    try {
      await (word ? setCallRoute(word) : resetCallRoute())
      if (!isCurrent()) return
      const state = getCallRouteState()
      setRoute(state)
      if (!word) settle(state.user ? 'Не удалось включить автоматический выбор. Текущий вывод сохранён.' : '')
      else if (currentWord(state) === word) settle()
      else if (!state.available.includes(word)) settle(`Выбранное устройство недоступно. ${CHECK_HEADSET}`)
      else setNotice('Подключаем выбранный вывод…')
    } catch {
      if (!isCurrent()) return
      setRoute(getCallRouteState())
      settle('Не удалось переключить звук. Текущий вывод сохранён.')
    }
  }

  const refresh = async () => {
    const isCurrent = request.begin()
    settle()
    try {
      const state = await refreshCallRoute()
      if (isCurrent()) setRoute(state)
    } catch {
      if (isCurrent()) setNotice('Не удалось обновить устройства. Показан последний известный вывод.')
    }
  }
  const stop = () => {
    request.retire()
    settle()
  }
  return { route, current: currentWord(route), notice, switching: target !== undefined, choose, refresh, stop }
}
