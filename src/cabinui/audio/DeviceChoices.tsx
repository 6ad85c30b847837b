/*
 * Lets the user choose the microphone and camera, and where sound comes out. Both components get
 * their devices from useDeviceList and show them in DeviceSelect, but the chosen id is read from
 * the settings, so the select follows what is stored and not the click. A choice goes to the call
 * manager or the call route, and its outcome becomes the line of text below. Input choices are
 * also tied to the account for which the list was loaded.
 */
import { useEffect, useState } from 'react'
import type { RoomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { DeviceSelect } from '@/cabinui/audio/DeviceSelect'
import { useDeviceList } from '@/cabinui/audio/useDeviceList'
import {
  getCallOutputDevices,
  getCallOutputDeviceState,
  isCallAudioSupported,
  onCallAudioChange,
  selectCallOutputDevice,
} from '@/calls/sound/callRoute'
import { userErrorText } from '@/core/errorText'
import { requestGeneration } from '@/core/requestGeneration'
import { useSettings } from '@/core/settings/settingsStore'
import { IconButton } from '@/look/controls/IconButton'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/**
 * The types promise `mediaDevices`, but browsers leave it out on pages without a secure context,
 * hence the cast and the check.
 */
const canList = () =>
  typeof (navigator.mediaDevices as Partial<MediaDevices> | undefined)?.enumerateDevices === 'function'
/**
 * An empty list instead of an error: the component has its own hint for browsers that can't list.
 */
const listInputs = async () => (canList() ? navigator.mediaDevices.enumerateDevices() : [])

/** Without permission for a kind its devices have no names. */
const named = (devices: readonly MediaDeviceInfo[], kind: MediaDeviceKind, word: string) =>
  devices
    .filter((device) => device.kind === kind && device.deviceId)
    .map(({ deviceId, label }, at) => ({ id: deviceId, label: label || `${word} ${at + 1}` }))

/**
 * What differs between the two kinds, so that `choose` serves both.
 */
const KINDS = {
  microphone: {
    stillOff: 'Микрофон выбран и остаётся выключенным. Включите его кнопкой микрофона, когда будете готовы.',
    select: (calls: RoomCallManager, id: string) => calls.selectCabinMicrophone(id),
    // A function and not a value, because it has to be read after the switch, when the state may
    // be another.
    isOn: (calls: RoomCallManager) => calls.isMicOn,
  },
  camera: {
    stillOff: 'Камера выбрана и остаётся выключенной. Включите её кнопкой камеры, когда будете готовы.',
    select: (calls: RoomCallManager, id: string) => calls.selectCabinCamera(id),
    isOn: (calls: RoomCallManager) => calls.isCameraOn(),
  },
}

/** `native`: the phone chooses the microphone itself. */
export function CabinAudioInputChoice({ native, calls }: { native: boolean; calls: RoomCallManager }) {
  const microphone = useSettings((settings) => settings.audioInputId)
  const camera = useSettings((settings) => settings.videoInputId)
  // One list holds devices of different kinds; `named` filters it once for each select. Numbers
  // are given after the filter, so two nameless cameras listed behind three microphones become
  // 'Камера 1' and 'Камера 2'.
  const list = useDeviceList(listInputs, 'Не удалось прочитать микрофоны и камеры')
  // Made once for the component and separate from the one inside useDeviceList, so refreshing the
  // list doesn't outdate a running switch. Microphone and camera share it.
  const [request] = useState(requestGeneration)
  // Note and error sit in one state, so setting either removes the other, and {} clears both.
  const [result, setResult] = useState<{ note?: string; error?: string }>({})
  const [switching, setSwitching] = useState(false)
  useEffect(() => request.retire, [request])

  const choose = async (kind: keyof typeof KINDS, id: string) => {
    // Asked before the switch and again after the wait, since the account can change in between.
    // The result of a switch begun under another account is not shown.
    const isOwner = () => getLocalJid() === list.owner
    if (!isOwner()) return
    // If a second choice begins before the first settles, the first finds itself outdated: it
    // writes no result and leaves `switching` to the second.
    const isNewest = request.begin()
    const { stillOff, select, isOn } = KINDS[kind]
    setResult({})
    setSwitching(true)
    try {
      await select(calls, id)
      // Choosing a device doesn't promise that it runs. The note appears only when it is still off
      // afterwards.
      if (isNewest() && isOwner() && !isOn(calls)) setResult({ note: stillOff })
    } catch (error) {
      if (isNewest() && isOwner()) setResult({ error: userErrorText(error, 'Не удалось переключить устройство') })
    } finally {
      // The account is left out of this check on purpose of the flag: after a change of account
      // the newest request still has to end `switching`, or the selects would stay disabled.
      if (isNewest()) setSwitching(false)
    }
  }
  const listable = canList()
  // A failed switch goes before a failed listing, and either one takes the place of the note.
  const error = result.error ?? list.error
  return (
    <section className="cabin-audio-part" aria-label="Микрофон и камера">
      <header>
        <h3>Микрофон и камера</h3>
        <IconButton
          icon="refresh"
          size={17}
          label="Обновить микрофоны и камеры"
          disabled={list.loading || switching || !listable}
          onClick={() => void list.refresh()}
        />
      </header>
      <DeviceSelect
        label="Откуда слышен мой голос"
        chosen={microphone}
        devices={named(list.devices, 'audioinput', 'Микрофон')}
        disabled={native || switching || !listable}
        onChoose={(id) => void choose('microphone', id)}
      />
      {native && <p className="ui-hint">На телефоне микрофон выбирает система вместе с гарнитурой.</p>}
      <DeviceSelect
        label="Какая камера передаёт видео"
        chosen={camera}
        devices={named(list.devices, 'videoinput', 'Камера')}
        disabled={switching || !listable}
        onChoose={(id) => void choose('camera', id)}
      />
      <p className="ui-hint">
        Выключенные микрофон и камера останутся выключенными. Названия устройств могут быть скрыты до разрешения
        доступа.
      </p>
      {!listable && <p className="ui-hint">Выбор устройств недоступен в этом браузере.</p>}
      {error ? (
        <p className="ui-hint cabin-audio-error" role="alert">
          {error}
        </p>
      ) : (
        <p className="ui-hint cabin-audio-note" role="status">
          {switching ? 'Переключаем устройство…' : result.note}
        </p>
      )}
    </section>
  )
}

/**
 * Reduces the devices to what DeviceSelect takes. It stands outside the component because
 * useDeviceList needs the same function each time.
 */
const listOutputs = async () => (await getCallOutputDevices()).map(({ deviceId: id, label }) => ({ id, label }))

/** Where the cabin's sound comes out. */
export function CabinAudioOutputChoice() {
  const chosen = useSettings((settings) => settings.audioOutputId)
  const list = useDeviceList(listOutputs, 'Не удалось прочитать устройства вывода')
  const [output, setOutput] = useState(getCallOutputDeviceState)
  const [failure, setFailure] = useState('')
  const [switching, setSwitching] = useState(false)
  const supported = isCallAudioSupported()
  // The effect returns what onCallAudioChange returns, and React calls that at unmount.
  useEffect(() => onCallAudioChange(() => setOutput(getCallOutputDeviceState())), [])

  const choose = async (id: string) => {
    // The line below shows `failure`, then the list's error, then the route's message. An old
    // failure left here would cover the other two.
    setFailure('')
    setSwitching(true)
    try {
      await selectCallOutputDevice(id)
    } catch (error) {
      setFailure(userErrorText(error, 'Не удалось переключить устройство вывода'))
    } finally {
      setSwitching(false)
      // Read again after failure too, so the message matches the route as it is now and not the
      // one that was asked for.
      setOutput(getCallOutputDeviceState())
    }
  }
  return (
    <section className="cabin-audio-part" aria-label="Куда выводить звук">
      <header>
        <h3>Куда выводить звук</h3>
        <IconButton
          icon="refresh"
          size={17}
          label="Обновить устройства вывода"
          disabled={list.loading || switching}
          onClick={() => void list.refresh()}
        />
      </header>
      <DeviceSelect
        label="Динамики и наушники"
        chosen={chosen}
        devices={list.devices}
        disabled={!supported || switching}
        onChoose={(id) => void choose(id)}
      />
      <p className="ui-hint cabin-audio-note" role="status">
        {supported
          ? failure || list.error || output.message
          : 'Браузер использует системный вывод. Выбрать устройство можно в настройках устройства.'}
      </p>
    </section>
  )
}
