import { type ServiceArea, serviceTitles } from '@/core/serviceTitles'
import { Disclosure } from '@/look/controls/Disclosure'
import { Dialog } from '@/look/dialogs/Dialog'
import { Icon, type IconName } from '@/look/icons/Icon'
import { serviceGuideTexts } from '@/passport/header/guideTexts'
import './guide.css'

/** Of the controls that are known by their icon. */
const guideControlIcons: Partial<Record<string, IconName>> = {
  'Обновить список': 'refresh',
  'Новая каюта': 'plus',
  Микрофон: 'mic',
  'Звук каюты': 'headphones',
  'Звук и устройства': 'settings',
  Камера: 'camera',
  'Чат каюты': 'chat',
  'Ещё о каюте': 'more',
  'Выйти из каюты': 'phone',
  'Демонстрация экрана': 'monitor',
  TREsic: 'tre-dj',
}

/** Shows which button a step is about. */
function GuideControlChip({ label }: { label: string }) {
  const icon = guideControlIcons[label]
  return (
    <span className="hub-guide-control" aria-hidden>
      {icon && <Icon name={icon} size={16} />}«{label}»
    </span>
  )
}

/** How to use a service, step by step. */
export function ServiceGuideDialog({ id, onClose }: { id: ServiceArea; onClose: () => void }) {
  const { title, english } = serviceTitles[id]
  const { summary, sections } = serviceGuideTexts[id]
  const heading = (
    <>
      {title}{' '}
      <small className="hub-guide-english" lang="en">
        {english}
      </small>
    </>
  )
  return (
    <Dialog wide focusClose title={heading} closeLabel="Закрыть инструкцию" onClose={onClose}>
      <p>{summary}</p>
      {sections.map((section, index) => (
        <Disclosure key={section.title} title={section.title} open={index === 0}>
          <ol className="hub-guide-steps">
            {section.entries.map((entry) => (
              <li key={entry.title}>
                <h3>{entry.title}</h3>
                <p>{entry.text}</p>
                {entry.control && <GuideControlChip label={entry.control} />}
              </li>
            ))}
          </ol>
        </Disclosure>
      ))}
    </Dialog>
  )
}
