import { type RefObject, useEffect, useState } from 'react'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { requestGeneration } from '@/core/requestGeneration'
import { normalizeDeviceNumber } from '@/link/device/deviceNumber'
import { isLinkPin } from '@/link/device/pinHash'
import { planPasswordConnect, preferredLinkCard } from '@/link/hub/hubLists'
import { isLinkAccount } from '@/link/hub/isLinkAccount'
import { forgetPeerPin, readPeerPin } from '@/link/hub/savedPasswords'
import type { HubLists } from '@/link/hub/useHubLists'
import { connectByNumber } from '@/link/session/connectByNumber'
import { connectToContact } from '@/link/session/connectToComputer'

type HubTab = 'connect' | 'contacts' | 'access'

interface ConnectingOf {
  owner: string
  myNumber: string | null
  busy: boolean
  mobile: boolean
  lists: HubLists
  /** Where the people are listed, and where they are searched. */
  roster: RefObject<HTMLElement | null>
  search: RefObject<HTMLInputElement | null>
}

/** What the user chose and typed on the Link page, and the ways from there to a computer. */
export function useConnecting({ owner, myNumber, busy, mobile, lists, roster, search }: ConnectingOf) {
  const [tab, setTab] = useState<HubTab>('connect')
  const [picked, setPicked] = useState('')
  /** Whose pairing panel is open. */
  const [pairing, setPairing] = useState('')
  /** A number whose owner is still to be chosen. */
  const [target, setTarget] = useState('')
  const [query, setQuery] = useState('')

  const [number, setNumber] = useState('')
  /** None while the section for it is closed. */
  const [password, setPassword] = useState<string | null>(null)
  const [error, setError] = useState('')

  /** Whose computer's password is asked for. */
  const [asking, setAsking] = useState('')
  const [pin, setPin] = useState('')
  const [steps] = useState(requestGeneration)
  useEffect(() => steps.retire, [steps])

  const stopPairing = () => {
    setPairing('')
    setTarget('')
  }
  const stopAsking = () => {
    setAsking('')
    setPin('')
  }

  const pair = (jid: string) => {
    if (!myNumber) return showToast('Сначала дождитесь номера этого устройства.')
    setPicked(jid)
    setPairing(jid)
    stopAsking()
    setError('')
    setTab('contacts')
  }

  const request = (jid: string, computer?: string) => {
    const paired = lists.pairNumberOf(jid)
    if (!paired) return pair(jid)
    setPicked(jid)
    stopAsking()
    stopPairing()
    setError('')
    const problem = connectToContact(jid, computer ?? paired)
    if (problem) showToast(problem)
  }

  const submitNumber = () => {
    const computer = normalizeDeviceNumber(number)
    if (!computer || busy) return
    const holders = lists.people.filter(({ jid }) => lists.pairNumberOf(jid) === computer)
    const [holder] = holders
    if (!holder || holders.length > 1) {
      setError(
        holder
          ? 'Этот номер совпал у нескольких контактов. Выберите нужного человека в списке.'
          : 'Выберите владельца компьютера в контактах и свяжите устройства.',
      )
      setTarget(holder ? '' : computer)
      setTab('contacts')
      if (mobile) setPairing('')
      else roster.current?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
      return
    }
    const typed = password?.trim()
    if (typed !== undefined && !isLinkPin(typed)) return setError('Введите пароль компьютера: от 6 до 12 цифр.')
    const problem =
      typed === undefined ? connectToContact(holder.jid, computer) : connectByNumber(computer, typed, true)
    setError(problem ?? '')
    if (problem) return
    if (typed !== undefined) setPassword('')
    setPicked(holder.jid)
    stopPairing()
    stopAsking()
  }

  const connectByPassword = async (jid: string) => {
    if (busy) return
    const isLatest = steps.begin()
    const card = preferredLinkCard(lists.cards, jid)
    const typed = asking === jid && isLinkPin(pin) ? pin : ''
    const known = typed || (card?.kind === 'windows' ? await readPeerPin(card.id) : '')
    if (!isLatest() || !isLinkAccount(owner)) return
    setPicked(bareJid(jid))
    const plan = planPasswordConnect(card, known)
    if (!card || plan === 'nocard') return showToast('Для входа по PIN нужен номер компьютера.')
    if (plan === 'nophone') return showToast('С этого телефона можно подключиться к компьютеру Windows.')
    if (plan === 'ask') {
      if (asking !== jid) setPin('')
      return setAsking(jid)
    }
    stopAsking()
    setError('')
    const problem = connectByNumber(card.id, known, true, () => setAsking(jid))
    if (problem) showToast(problem)
  }

  return {
    tab,
    /** Pressed again, the tab of the people leads back to them. */
    setTab: (chosen: HubTab) => {
      if (chosen === 'contacts' && tab === 'contacts') setPairing('')
      setTab(chosen)
    },
    picked,
    query,
    setQuery,
    target,
    dropTarget: () => {
      setTarget('')
      setError('')
    },
    pairing,
    pair,
    closePairing: () => {
      stopPairing()
      requestAnimationFrame(() => search.current?.focus())
    },
    request,

    number,
    setNumber: (text: string) => {
      setNumber(text)
      setError('')
    },
    password,
    setPassword: (text: string | null) => {
      setPassword(text)
      setError('')
    },
    /** The section for it left the screen; what went wrong stays to be read. */
    closePassword: () => setPassword(null),
    error,
    submitNumber,

    asking,
    pin,
    setPin,
    connectByPassword: (jid: string) => void connectByPassword(jid),
    /** The saved password is wrong by now. */
    askAgain: (jid: string) => {
      const card = preferredLinkCard(lists.cards, jid)
      if (card) forgetPeerPin(card.id)
      setAsking(jid)
      setPin('')
    },
  }
}

export type Connecting = ReturnType<typeof useConnecting>
