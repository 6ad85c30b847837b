import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { confirmAction } from '@/core/ask/confirm'
import { forgetRecentLink } from '@/link/book/recentLinks'
import { isLinkDeviceNumber, normalizeDeviceNumber, padDeviceNumber } from '@/link/device/deviceNumber'
import { enrolledLinkId } from '@/link/device/enrollment'
import { isLinkAccount } from '@/link/hub/isLinkAccount'
import { forgetPeerPin } from '@/link/hub/savedPasswords'
import { isPairAwaited } from '@/link/pairing/awaitedPairs'
import { getLinkPair, onLinkPairChange, samePair } from '@/link/pairing/pairCache'
import { acceptLinkCode, codeIn, createLinkCode } from '@/link/pairing/pairingCode'
import { revokeLinkPair } from '@/link/pairing/pairStore'
import { decodeLinkQrImage } from '@/link/pairing/readQrImage'
import { announceLinkCard } from '@/link/session/announceCard'
import { getLinkSession } from '@/link/session/sessionState'
import { showMissingPart } from '@/core/notify/showFailure'

interface PairingOf {
  owner: string
  deviceId: string
  peer: string
  busy: boolean
  targetNumber: string
}

const CREATE_FAILED = 'Не удалось создать код. Проверьте номер устройства и попробуйте ещё раз.'
const ACCEPT_FAILED = 'Не удалось связать устройства. Проверьте код, выбранный контакт и номер вашего устройства.'
const QR_FAILED = 'Не удалось прочитать QR-код Линка. Выберите чёткое фото или вставьте код вручную.'
const UNLINK_FAILED = 'Не удалось разорвать связь устройств.'

/** What the pairing panel shows and does. One step at a time, and none during a session. */
export function usePairing({ owner, deviceId, peer, busy, targetNumber }: PairingOf) {
  const pair = useSyncExternalStore(onLinkPairChange, () => getLinkPair(owner, peer, deviceId))
  const awaited = useSyncExternalStore(onLinkPairChange, () => isPairAwaited(pair))
  const [number, setNumber] = useState(targetNumber)
  const [tab, setTab] = useState<'accept' | 'create'>(targetNumber ? 'create' : 'accept')
  const [received, setReceived] = useState('')
  const [code, setCode] = useState('')
  const [working, setWorking] = useState(false)
  const [error, setError] = useState('')

  const [lastTarget, setLastTarget] = useState(targetNumber)
  if (targetNumber !== lastTarget) {
    setLastTarget(targetNumber)
    if (targetNumber) {
      setNumber(targetNumber)
      setTab('create')
    }
  }

  const shown = useRef(false)
  useEffect(() => {
    shown.current = true
    return () => void (shown.current = false)
  }, [])
  const isCurrent = () => shown.current && isLinkAccount(owner) && enrolledLinkId(owner) === deviceId
  const isReady = () => isCurrent() && ['idle', 'ask'].includes(getLinkSession().phase)

  const act = async (failure: string, work: () => Promise<void>) => {
    if (working || busy || !isReady()) return
    setWorking(true)
    setError('')
    try {
      await work()
    } catch (error) {
      showMissingPart(error)
      if (isCurrent()) setError(failure)
    }
    if (isCurrent()) setWorking(false)
  }

  const digits = normalizeDeviceNumber(number)
  const validNumber = isLinkDeviceNumber(digits) && digits !== deviceId ? digits : undefined

  return {
    pair,
    /** Its code was made here, and nobody has taken it yet. */
    awaited,
    number,
    setNumber,
    validNumber,
    received,
    setReceived,
    tab,
    setTab,
    /** A new code, as long as it is shown and nobody has taken it. */
    code: awaited ? code : '',
    hideCode: () => setCode(''),
    working,
    error,
    isCurrent,

    create: () =>
      void act(CREATE_FAILED, async () => {
        if (!validNumber) return
        setCode('')
        const made = await createLinkCode(owner, deviceId, peer, validNumber)
        if (isCurrent()) setCode(made)
      }),

    accept: () =>
      void act(ACCEPT_FAILED, async () => {
        if (!received.trim()) return
        await acceptLinkCode(owner, deviceId, peer, codeIn(received))
        if (!isCurrent()) return
        setReceived('')
        announceLinkCard(true).catch(() => {})
      }),

    readQr: (file: File, onRead: () => void) =>
      void act(QR_FAILED, async () => {
        const found = await decodeLinkQrImage(file, isReady)
        if (!isReady()) return
        if (!found) throw new Error('no pairing code')
        setReceived(found)
        setTimeout(onRead)
      }),

    /** Nobody took it: another one may be made, for another number too. */
    takeCodeBack: () =>
      void act(UNLINK_FAILED, async () => {
        await revokeLinkPair(owner, deviceId, peer)
        setTab('create')
      }),

    unlink: () =>
      void act(UNLINK_FAILED, async () => {
        const confirmed = await confirmAction(
          'Чтобы снова установить защищённое соединение с этим контактом, потребуется новый код связи.',
          'Разорвать связь',
          { danger: true },
        )
        // Another device may have taken its place while the question was open.
        if (!confirmed || !pair || !isReady() || !samePair(pair, getLinkPair(owner, peer, deviceId))) return
        await revokeLinkPair(owner, deviceId, peer)
        forgetRecentLink(owner, peer)
        if (isCurrent()) forgetPeerPin(padDeviceNumber(pair.id))
      }),
  }
}
