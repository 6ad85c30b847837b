import { type FormEvent, useState } from 'react'
import { CabinContactCheckRow } from '@/cabinui/dialogs/CabinContactLabel'
import { CabinContactsDialog } from '@/cabinui/dialogs/CabinContactsDialog'
import { cabinVisibilitySummary, OTHERS_WONT_SEE } from '@/cabinui/dialogs/visibilityText'
import { attempt } from '@/cabinui/attempt'
import { type NewCabinDraft, pinOf } from '@/cabinui/section/newCabinDraft'
import { useCabinPeople } from '@/cabinui/useCabinPeople'
import { isFourDigitPin } from '@/cabins/catalog/sealedCatalog'
import { LONGEST_CABIN_NAME } from '@/cabins/invites/inviteEnvelope'
import { cabinList } from '@/cabins/list/cabinList'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { isMobileShell } from '@/core/platform/detect'
import type { NamedContact } from '@/core/session/filterContacts'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Field } from '@/look/controls/Field'

interface NewCabinFormProps {
  draft: NewCabinDraft
  onChange: (change: Partial<NewCabinDraft>) => void
}

export function NewCabinForm({ draft: { name, pin, chosen }, onChange }: NewCabinFormProps) {
  const people = useCabinPeople()
  const creating = useCabinSnapshot((cabins) => cabins.creating)
  const [choosing, setChoosing] = useState(false)
  const seeing = people.filter(({ jid }) => chosen.has(jid))
  const ready = name.trim() !== '' && isFourDigitPin(pin)

  const create = async () => {
    const room = await cabinList.create(name, { pin, see: seeing.map(({ jid }) => jid) })
    if (room !== null) onChange({ open: false, pin: '', chosen: new Set() })
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (ready && !creating) attempt(create)
  }
  return (
    <Card title="Новая каюта">
      <form className="new-cabin" onSubmit={submit}>
        <Field
          label="Название"
          autoComplete="off"
          autoFocus={!isMobileShell()}
          maxLength={LONGEST_CABIN_NAME}
          value={name}
          onFocus={(event) => event.currentTarget.select()} // one's own name goes in its place
          onChange={(event) => onChange({ name: event.target.value })}
        />
        <Field
          label="Пинкод"
          inputMode="numeric"
          autoComplete="off"
          placeholder="4 цифры"
          value={pin}
          onChange={(event) => onChange({ pin: pinOf(event.target.value) })}
        />
        {!isFourDigitPin(pin) && (
          <p className="ui-field-hint">Придумайте пинкод из 4 цифр – без него каюту не создать.</p>
        )}
        <div className="new-cabin-people">
          <div>
            <p>{cabinVisibilitySummary(seeing.map((person) => person.name))}</p>
            <small>
              {people.length > 0
                ? OTHERS_WONT_SEE
                : 'В списке контактов никого с подпиской. Каюту пока видите только вы.'}
            </small>
          </div>
          {people.length > 0 && (
            <Button icon="contact" aria-expanded={choosing} onClick={() => setChoosing(true)}>
              Контакты
            </Button>
          )}
        </div>
        <Button type="submit" kind="filled" busy={creating} disabled={!ready}>
          Создать
        </Button>
      </form>
      {choosing && (
        <PeopleChoice
          people={people}
          chosen={new Set(seeing.map(({ jid }) => jid))}
          onClose={() => setChoosing(false)}
          onChoose={(next) => onChange({ chosen: next })}
        />
      )}
    </Card>
  )
}

interface PeopleChoiceProps {
  people: readonly NamedContact[]
  chosen: ReadonlySet<string>
  onChoose: (chosen: ReadonlySet<string>) => void
  onClose: () => void
}

/** The ticks count once the user is done. */
function PeopleChoice({ people, chosen, onChoose, onClose }: PeopleChoiceProps) {
  const [ticked, setTicked] = useState(chosen)
  const toggle = (jid: string, on: boolean) => {
    const next = new Set(ticked)
    if (on) next.add(jid)
    else next.delete(jid)
    setTicked(next)
  }
  const done = () => {
    onChoose(ticked)
    onClose()
  }
  return (
    <CabinContactsDialog
      title="Кто видит каюту"
      // The filter «Все» stands below, and would read as the answer.
      description={cabinVisibilitySummary(people.filter(({ jid }) => ticked.has(jid)).map(({ name }) => name))}
      listLabel="Кто видит каюту"
      people={people}
      checked={ticked}
      row={(person) => (
        <CabinContactCheckRow
          person={person}
          checked={ticked.has(person.jid)}
          onToggle={(on) => toggle(person.jid, on)}
        />
      )}
      actions={
        <>
          <Button kind="plain" onClick={onClose}>
            Отмена
          </Button>
          <Button kind="filled" onClick={done}>
            Готово
          </Button>
        </>
      }
      onClose={onClose}
    />
  )
}
