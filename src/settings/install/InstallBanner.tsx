import { type ReactNode, useEffect, useState } from 'react'
import { PUSH_SERVER_KEY } from '@/core/deployment'
import { showMissingPart } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { loadPart } from '@/core/partMissing'
import { isMobileShell } from '@/core/platform/detect'
import { askPersistentStorage } from '@/core/platform/persistentStorage'
import { readItem, writeItem } from '@/core/storedItem'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { InstallCoach } from '@/settings/install/InstallCoach'
import { iosHomeDone, isInAppBrowser, isIos, isStandalone, markIosHomeDone } from '@/settings/install/installPlace'
import { promptInstall, useInstallOffer } from '@/settings/install/installOffer'
import { initInstallWatch } from '@/settings/install/installPrompt'
import './install.css'

/** A server that sends no pushes wakes no phone: nobody may rely on what can't come. */
const NO_PUSHES = 'Сообщения и звонки видны, пока программа открыта. Чтобы не пропустить, загляните сюда или позвоните.'
const orTruth = (promise: string): string => (PUSH_SERVER_KEY ? promise : NO_PUSHES)

const HIDDEN_KEY = 'tc_install_hidden_until'
const DAY_MS = 86_400_000
const INSTALL_HIDE_MS = 7 * DAY_MS
const IOS_INSTALL_HIDE_MS = 2 * DAY_MS

function installBannerHidden(): boolean {
  const until = Number(readItem(HIDDEN_KEY))
  return Number.isFinite(until) && until > Date.now()
}

const notificationPermission = (): NotificationPermission | undefined =>
  typeof Notification === 'undefined' ? undefined : Notification.permission

/** Somebody else may ask the browser's question, too, and only one of them gets the answer. */
function followNotificationPermission(tell: () => void): () => void {
  const listening = new AbortController()
  const follow = async () => {
    const permission = await navigator.permissions.query({ name: 'notifications' })
    permission.addEventListener('change', tell, listening)
  }
  follow().catch(() => {}) // an older browser tells nobody
  return () => listening.abort()
}

interface BannerProps {
  atLogin: boolean
  title: string
  text: string
  children: ReactNode
}

const Banner = ({ atLogin, title, text, children }: BannerProps) => (
  <aside className={`install-banner${atLogin ? ' install-at-login' : ''}`}>
    <Notice title={title} action={children}>
      {text}
    </Notice>
  </aside>
)

/**
 * Leads a phone's user to an icon on his home screen, without which no notification reaches an iPhone. Web page only.
 */
export function InstallBanner({ atLogin }: { atLogin: boolean }) {
  const [hidden, setHidden] = useState(installBannerHidden)
  const [homeDone, setHomeDone] = useState(iosHomeDone)
  const [permission, setPermission] = useState(notificationPermission)
  const [coachOpen, setCoachOpen] = useState(false)
  const offered = useInstallOffer()
  useEffect(() => initInstallWatch(), [])
  useEffect(() => followNotificationPermission(() => setPermission(notificationPermission())), [])
  if (!__WEB_SHELL__) return null

  const ios = isIos()
  const later = () => {
    writeItem(HIDDEN_KEY, String(Date.now() + (ios ? IOS_INSTALL_HIDE_MS : INSTALL_HIDE_MS)))
    setHidden(true)
    setCoachOpen(false)
  }
  const done = () => {
    markIosHomeDone()
    setHomeDone(true)
    setCoachOpen(false)
    setHidden(true)
  }
  const allow = async () => {
    try {
      const answer = await Notification.requestPermission()
      setPermission(answer)
      if (answer !== 'granted') return
      if (!PUSH_SERVER_KEY) showToast(NO_PUSHES)
      void askPersistentStorage()
      await (await loadPart(import('@/settings/push/initPush'))).initPush()
    } catch (error) {
      showMissingPart(error)
      setPermission(notificationPermission())
    }
  }

  if (isStandalone()) {
    if (hidden || permission === undefined || permission === 'granted') return null
    if (permission === 'denied')
      return (
        <Banner
          atLogin={atLogin}
          title="Включите уведомления"
          text={
            ios
              ? `Настройки телефона → Tremzor → Уведомления. ${orTruth('Иначе сообщения не придут, пока приложение закрыто.')}`
              : 'Разрешите уведомления в настройках браузера.'
          }
        >
          <Button small onClick={later}>
            Понятно
          </Button>
        </Banner>
      )
    return (
      <Banner
        atLogin={atLogin}
        title="Разрешите уведомления"
        text={orTruth('Ярлык уже есть. Остался один вопрос телефона – нажмите «Разрешить».')}
      >
        <Button small onClick={() => void allow()}>
          Разрешить
        </Button>
        <Button small kind="plain" onClick={later}>
          Позже
        </Button>
      </Banner>
    )
  }
  if (!ios && offered && !hidden && isMobileShell() && navigator.maxTouchPoints > 0)
    return (
      <Banner
        atLogin={atLogin}
        title="Tremzor на главный экран"
        text={orTruth('Свой значок, и сообщения приходят как в приложении.')}
      >
        <Button small onClick={() => void promptInstall()}>
          Установить
        </Button>
        <Button small kind="plain" onClick={later}>
          Позже
        </Button>
      </Banner>
    )
  if (!ios || homeDone || (hidden && !coachOpen)) return null
  const inApp = isInAppBrowser()
  if (coachOpen) return <InstallCoach inApp={inApp} onClose={() => setCoachOpen(false)} onDone={done} />
  return (
    <Banner
      atLogin={atLogin}
      title="Для iPhone: ярлык на экран «Домой»"
      text={
        inApp
          ? 'Откройте страницу в Safari. Отсюда ярлык не ставится.'
          : orTruth('Без этого iPhone не покажет звонки и сообщения, пока приложение закрыто.')
      }
    >
      <Button small onClick={() => setCoachOpen(true)}>
        Показать, куда нажимать
      </Button>
      <Button small kind="plain" onClick={done}>
        Я уже добавил
      </Button>
      <Button small kind="plain" onClick={later}>
        Позже
      </Button>
    </Banner>
  )
}
