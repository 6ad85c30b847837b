import { enterSetting } from '@/core/settings/enterKey'
import { useSettings } from '@/core/settings/settingsStore'
import { Card } from '@/look/controls/Card'
import { SettingRow } from '@/look/controls/SettingRow'
import { SettingSwitch } from '@/settings/dialog/SettingSwitch'
import { announceNickColor } from '@/xmpp/rooms/joinRoom'
import { nickColorNames, nickColorPalette } from '@/xmpp/rooms/nickColor'

function NickColours() {
  const chosen = useSettings((settings) => settings.nickColor)
  const choose = (nickColor: string) => {
    useSettings.getState().patch({ nickColor })
    void announceNickColor()
  }
  return (
    <span role="group" aria-label="Цвет никнейма" className="ui-buttons">
      <button
        type="button"
        className="settings-colour"
        title="Автоцвет из ника"
        aria-label="Автоцвет из ника"
        aria-pressed={chosen === ''}
        onClick={() => choose('')}
      >
        А
      </button>
      {nickColorPalette.map((colour) => (
        <button
          key={colour}
          type="button"
          className="settings-colour"
          style={{ background: colour }}
          title={colour}
          aria-label={nickColorNames[colour]}
          aria-pressed={chosen === colour}
          onClick={() => choose(colour)}
        />
      ))}
    </span>
  )
}

export function ChatsSection() {
  const setting = enterSetting()
  const hint = setting === 'enterToSend' ? 'Shift+Enter – новая строка' : 'Когда выключено, Enter начинает новую строку'
  return (
    <>
      <Card title="Чаты">
        <SettingSwitch setting={setting} label="Enter отправляет сообщение" hint={hint} />
      </Card>
      <Card title="Мой цвет в группах">
        <SettingRow title="Цвет никнейма" hint="Видят все участники со Tremzor. Остальные клиенты показывают автоцвет.">
          <NickColours />
        </SettingRow>
      </Card>
    </>
  )
}
