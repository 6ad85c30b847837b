import type { Locator, Page } from '@playwright/test'
import { chooseBackup, saveBackup } from './support/backup'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { enterAccount, signIn, signInWithKeys } from './support/signIn'
import { vouchForOwnDevices } from './support/trust'

async function send(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
}

const openEncryptionSettings = (page: Page) => page.getByRole('button', { name: 'Настройки шифрования' }).click()

test('a backup file brings keys and texts to a new browser, and people read what is sent from there', async ({
  people,
}) => {
  test.slow() // three browsers, one after another
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  await send(here, 'До копии')
  await confirmDevices(here)
  await there.getByRole('button', { name: anna.name }).click()
  const read = there.getByRole('region', { name: anna.name })
  await expect(read.getByText('До копии')).toBeVisible()

  await openEncryptionSettings(here)
  const device = await here.getByText(/Это устройство · ID/).textContent()
  const file = await saveBackup(here)
  await here.getByRole('button', { name: 'Закрыть', exact: true }).last().click()
  await send(here, 'После копии')
  await send(here, 'И ещё раз')
  await expect(read.getByText('И ещё раз')).toBeVisible()
  await here.context().close()

  const moved = await anna.opens()
  await enterAccount(moved, anna)
  await moved.getByRole('button', { name: 'Восстановить из файла' }).click()
  await chooseBackup(moved, file, 'другой пароль')
  await expect(moved.getByText('Неверный пароль или файл битый')).toBeVisible()
  await chooseBackup(moved, file)
  await expect(moved.getByText('Ключ восстановлен')).toBeVisible()

  await moved.getByRole('button', { name: boris.name }).click()
  await expect(moved.getByRole('region', { name: boris.name }).getByText('До копии')).toBeVisible()
  await send(moved, 'Один') // whom she confirmed came along
  await send(moved, 'Два')
  await send(moved, 'Три')
  for (const text of ['Один', 'Два', 'Три']) await expect(read.getByText(text, { exact: true })).toBeVisible()
  await openEncryptionSettings(moved)
  await expect(moved.getByText(device!)).toBeVisible()
})

const deviceOf = async (page: Page) => {
  await openEncryptionSettings(page)
  const [id] = /\d+$/.exec((await page.getByText(/Это устройство · ID/).textContent())!)!
  await page.getByRole('button', { name: 'Закрыть', exact: true }).last().click()
  return id
}

test('after a restored backup the computer and the phone go on reading each other', async ({ people }) => {
  test.slow() // four browsers
  const [anna, boris] = await people('anna', 'boris')
  const [computer, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(computer, anna), signIn(there, boris)])
  const phone = await anna.opens()
  await signInWithKeys(phone, anna)
  const inChat = (page: Page, text: string) =>
    page.getByRole('region', { name: boris.name }).getByText(text, { exact: true })
  for (const page of [computer, phone]) await page.getByRole('button', { name: boris.name }).click()
  await vouchForOwnDevices(computer, [await deviceOf(phone)])
  await send(computer, 'До копии')
  await confirmDevices(computer)
  await expect(inChat(phone, 'До копии')).toBeVisible()
  await send(phone, 'С телефона')
  await confirmDevices(phone)
  await expect(inChat(computer, 'С телефона')).toBeVisible()

  await openEncryptionSettings(computer)
  const file = await saveBackup(computer)
  await computer.getByRole('button', { name: 'Закрыть', exact: true }).last().click()
  for (const round of ['раз', 'два']) {
    await send(computer, `Компьютер ${round}`)
    await expect(inChat(phone, `Компьютер ${round}`)).toBeVisible()
    await send(phone, `Телефон ${round}`)
    await expect(inChat(computer, `Телефон ${round}`)).toBeVisible()
  }
  await computer.context().close()

  const moved = await anna.opens()
  await enterAccount(moved, anna)
  await moved.getByRole('button', { name: 'Восстановить из файла' }).click()
  const greeted = moved.waitForEvent('console', (line) => line.text().includes('MARKER|OMEMO_REPAIR'))
  await chooseBackup(moved, file)
  await greeted
  await moved.getByRole('button', { name: boris.name }).click()
  await send(phone, 'Видно?')
  await expect(inChat(moved, 'Видно?')).toBeVisible()
  await send(moved, 'Видно')
  await expect(inChat(phone, 'Видно')).toBeVisible()
})

test('one backup on two computers: the old one is told, and reads everything once it has signed in anew', async ({
  people,
}) => {
  test.slow() // three browsers
  const [anna, boris] = await people('anna', 'boris')
  const [old, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(old, anna), signIn(there, boris)])
  await old.getByRole('button', { name: boris.name }).click()
  await send(old, 'До копии')
  await confirmDevices(old)
  await openEncryptionSettings(old)
  const file = await saveBackup(old)
  await old.getByRole('button', { name: 'Закрыть', exact: true }).last().click()

  const moved = await anna.opens()
  await enterAccount(moved, anna)
  await moved.getByRole('button', { name: 'Восстановить из файла' }).click()
  await expect(moved.getByText('Ключ из файла – для одного устройства')).toBeVisible()
  await chooseBackup(moved, file)
  await expect(moved.getByText('Ключ восстановлен')).toBeVisible()
  await moved.getByRole('button', { name: boris.name }).click()
  await send(moved, 'С нового')

  await expect(old.getByText('Его перенесли отсюда файлом. Войдите заново здесь.')).toBeVisible()
  await old.getByRole('button', { name: 'Войти заново здесь' }).click()
  await old.getByRole('button', { name: 'Войти заново', exact: true }).click()
  await expect(old.getByText('Готово: у этого устройства свой ключ')).toBeVisible()
  await vouchForOwnDevices(moved, [await deviceOf(old)])
  await send(moved, 'Теперь видно?')
  await expect(old.getByRole('region', { name: boris.name }).getByText('Теперь видно?')).toBeVisible()
})

for (const kind of ['browser', 'desktop'] as const)
  test(`what a backup brings back on a ${kind} stays, and nothing else comes back`, async ({ people }) => {
    test.slow() // three starts
    const [anna, boris, clara, gleb] = await people('anna', 'boris', 'clara', 'gleb')
    const page = kind === 'browser' ? await anna.opens() : (await anna.opensDesktop()).page
    await signInWithKeys(await boris.opens(), boris)
    await signInWithKeys(page, anna)
    const row = ({ name }: { name: string }) => page.getByRole('button', { name })
    const texts = page.getByRole('log').locator('.msg-text')
    const choose = async (what: Locator, item: string, answer: string) => {
      await what.click({ button: 'right' })
      await page.getByRole('menuitem', { name: item }).click()
      await page.getByRole('button', { name: answer, exact: true }).last().click()
    }
    const deleteText = (text: string) => choose(texts.getByText(text, { exact: true }), 'Удалить у меня', 'Удалить')
    const written = ['Один', 'Лишний', 'Два', 'Три']
    for (const person of [clara, gleb]) {
      const raw = await person.connects()
      for (const body of written)
        raw.send(
          `<message xmlns="jabber:client" type="chat" id="${body}" to="${anna.jid}"><body>${body}</body></message>`,
        )
    }
    await row(boris).click()
    await send(page, written[0]!)
    await confirmDevices(page)
    for (const text of written.slice(1)) await send(page, text)
    await expect(page.getByRole('img', { name: 'Шифруем и отправляем' })).toHaveCount(0)
    for (const person of [boris, clara, gleb]) {
      await row(person).click()
      await expect(texts).toHaveText(written)
      await deleteText('Лишний')
    }
    await row(boris).click()
    await openEncryptionSettings(page)
    const file = await saveBackup(page)
    await page.getByRole('button', { name: 'Закрыть', exact: true }).last().click()

    await send(page, 'После копии')
    await expect(page.getByRole('img', { name: 'Шифруем и отправляем' })).toHaveCount(0)
    await choose(row(boris), 'Очистить историю (у меня)', 'Очистить')
    await choose(row(clara), 'Удалить чат (у меня)', 'Удалить')
    await expect(row(clara)).toBeHidden()
    await row(gleb).click()
    await deleteText('Два')

    await row(boris).click()
    await openEncryptionSettings(page)
    await page.getByRole('button', { name: 'Восстановить из файла' }).click()
    await chooseBackup(page, file)
    await expect(page.getByText('Ключ и история на месте')).toBeVisible()
    await page.getByRole('button', { name: 'Закрыть', exact: true }).last().click()
    for (let start = 0; start < 3; start++) {
      if (start > 0) await page.reload()
      for (const person of [boris, clara, gleb]) {
        await row(person).click()
        await expect(texts).toHaveText(['Один', 'Два', 'Три'])
      }
    }
  })

/** With their receipts more than a page of the archive. */
const LATER = 30

test('a new device of the account gets the whole history by the code that it shows, also from a page that had only loaded its end', async ({
  people,
}) => {
  test.slow() // three browsers
  const [anna, boris] = await people('anna', 'boris')
  const [old, there] = await Promise.all([anna.opens(), boris.opens()])
  const question = (page: Page) => page.getByRole('dialog', { name: 'Ключ шифрования' })
  await enterAccount(old, anna)
  await expect(question(old)).toContainText('Вы здесь впервые?')
  await old.getByRole('button', { name: 'Это новый аппарат' }).click()
  await signIn(there, boris)
  await old.getByRole('button', { name: boris.name }).click()
  await send(old, 'Из прошлого')
  await confirmDevices(old)
  const chat = old.getByRole('region', { name: boris.name })
  await send(old, 'Лишнее')
  await expect(there.getByText('Лишнее')).toBeVisible()
  await chat.getByText('Лишнее').click({ button: 'right' })
  await old.getByRole('menuitem', { name: 'Удалить у всех' }).click()
  await old.getByRole('button', { name: 'Удалить', exact: true }).click()
  await expect(chat.getByText('Лишнее')).toHaveCount(0)
  for (let n = 1; n <= LATER; n++) await send(old, `Позже ${n}`)
  await expect(chat.getByText(`Позже ${LATER}`, { exact: true })).toBeVisible()
  await expect(chat.getByRole('img', { name: 'Шифруем и отправляем' })).toHaveCount(0)
  await old.reload()
  await old.getByRole('button', { name: boris.name }).click()
  await expect(chat.getByText(`Позже ${LATER}`, { exact: true })).toBeVisible()
  await openEncryptionSettings(old)

  const fresh = await anna.opens()
  await enterAccount(fresh, anna)
  await expect(question(fresh)).toContainText('Если перенесли чат с телефона или компьютера')
  await fresh.getByRole('button', { name: 'Это новый аппарат' }).click()
  const notice = fresh.getByRole('alert').filter({ hasText: 'Вы вошли ещё на одном устройстве' })
  await notice.getByRole('button', { name: 'Получить историю' }).click()
  await expect(fresh.getByRole('img', { name: 'QR переноса' })).toBeVisible()
  const code = fresh.getByLabel('Код переноса')
  const sendFor = async (text: string) => {
    await old.getByRole('button', { name: 'Отправить историю на новое устройство' }).click()
    await old.getByLabel('Код переноса').fill(text)
    await old.getByRole('button', { name: 'Далее' }).click()
    await expect(old.getByText(/это точно ваше новое устройство/)).toBeVisible()
    await old.getByRole('button', { name: 'Передать' }).click()
    await expect(old.getByText(`Передано сообщений: ${LATER + 1}.`)).toBeVisible()
  }

  await fresh.route(/history-transfer/, (route) =>
    route.fulfill({ status: 404, headers: { 'access-control-allow-origin': '*' } }),
  )
  const first = await code.inputValue()
  await sendFor(first)
  await old.getByRole('button', { name: 'Готово' }).click()
  await expect(fresh.getByText('Не получилось. Попробуйте ещё раз.')).toBeVisible()
  await expect(code).not.toHaveValue(first) // it has ended, and the old device asks to see the code again
  await fresh.unrouteAll()
  await sendFor(`Вот он: ${await code.inputValue()}`)
  await expect(
    fresh.getByText(`История получена: чатов 1, сообщений ${LATER + 1}. Они в списке, пока открыта страница`),
  ).toBeVisible()
  await fresh.getByRole('button', { name: 'Готово' }).click()
  await fresh.getByRole('button', { name: boris.name }).click()
  await fresh.getByRole('log').hover()
  await fresh.mouse.wheel(0, -10_000)
  await expect(fresh.getByRole('region', { name: boris.name }).getByText('Из прошлого')).toBeVisible()
  await expect(fresh.getByRole('log').getByText('🔒')).toHaveCount(0)
})
