import { type ShareSources, type SourceKind, sourcesOfKind } from '@/callui/pickers/screenChoice'
import { BROWSER_AUDIO_GUIDE, BROWSER_AUDIO_LABEL } from '@/callui/pickers/shareTexts'
import type { DisplaySource } from '@/core/platform/bridgeTypes'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { IconButton } from '@/look/controls/IconButton'
import { Tabs } from '@/look/controls/Tabs'
import { Icon, type IconName } from '@/look/icons/Icon'

const KINDS: readonly { id: SourceKind; title: string; icon: IconName }[] = [
  { id: 'screen', title: 'Весь экран', icon: 'monitor' },
  { id: 'window', title: 'Приложения', icon: 'window' },
]

interface ScreenSourcesProps {
  android: boolean
  sources: ShareSources
  failed: boolean
  kind: SourceKind
  chosen: string | undefined
  /** The browser will ask about the sound. */
  guide: boolean
  onKind: (kind: SourceKind) => void
  onChoose: (id: string) => void
  onStart: (source: DisplaySource) => void
  onReload: () => void
}

/** The screens and windows to choose from. */
export function ScreenSources(props: ScreenSourcesProps) {
  const { android, sources, kind, onKind, onReload } = props
  const kinds = KINDS.filter(({ id }) => !android || id === 'screen')
  return (
    <section className="call-picker-sources" aria-label="Источник демонстрации">
      <header className="call-picker-head">
        <h3>Что покажем?</h3>
        {sources !== null && (
          <IconButton
            icon="refresh"
            label="Обновить окна и экраны"
            disabled={sources === undefined}
            onClick={onReload}
          />
        )}
      </header>
      <Tabs
        label="Что показать"
        value={kind}
        onChange={onKind}
        tabs={kinds.map(({ id, title, icon }) => ({
          id,
          label: (
            <span className="call-picker-tab">
              <Icon name={icon} size={18} /> {title}
            </span>
          ),
        }))}
      >
        <SourcePage {...props} />
      </Tabs>
      <p className="call-picker-note">
        <Icon name="shield" size={16} /> Передаётся только выбранное окно или экран
      </p>
    </section>
  )
}

function SourcePage({
  android,
  sources,
  failed,
  kind,
  chosen,
  guide,
  onChoose,
  onStart,
  onReload,
}: ScreenSourcesProps) {
  if (failed)
    return (
      <EmptyState icon="warning" title="Не удалось получить список источников.">
        <Button icon="refresh" onClick={onReload}>
          Повторить
        </Button>
      </EmptyState>
    )
  if (sources === undefined)
    return <EmptyState icon="loading" title={android ? 'Проверяем экран телефона…' : 'Ищем окна и экраны…'} />
  if (sources === null) return <BrowserSourcePrompt audio={guide} />
  const shown = sourcesOfKind(sources, kind)
  if (!shown.length) {
    const missing = kind === 'window' ? 'Открытых окон не найдено.' : 'Экраны не найдены.'
    return <EmptyState icon="monitor" title={android ? 'Показ экрана требует Android 10 или новее.' : missing} />
  }
  return (
    <div className="call-sources">
      {shown.map((source) => (
        <button
          key={source.id}
          type="button"
          className="call-source"
          title={source.name}
          aria-pressed={source.id === chosen}
          onClick={() => onChoose(source.id)}
          data-each-press
          onDoubleClick={() => onStart(source)}
        >
          <span className="call-source-picture">
            {source.thumbnail ? <img src={source.thumbnail} alt="" /> : <Icon name="monitor" size={32} />}
            {source.id === chosen && <Icon name="check" size={18} className="call-source-tick" />}
          </span>
          <span className="call-source-name">
            {source.appIcon && <img src={source.appIcon} alt="" />}
            <bdi className="ui-cut">{source.name}</bdi>
          </span>
        </button>
      ))}
    </div>
  )
}

/** The browser will ask which screen it is. */
function BrowserSourcePrompt({ audio }: { audio: boolean }) {
  return (
    <div className="call-browser-prompt">
      <Icon name="screen-share" size={40} />
      <strong>Источник выберете в браузере</strong>
      <p>После «Начать трансляцию» откроется системный выбор.</p>
      {audio && (
        <div className="call-browser-sound">
          <strong>{BROWSER_AUDIO_LABEL}</strong>
          {BROWSER_AUDIO_GUIDE.map((line) => (
            <p key={line}>{line}</p>
          ))}
        </div>
      )}
    </div>
  )
}
