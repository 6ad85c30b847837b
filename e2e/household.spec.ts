import { expect, type Page, test } from '@playwright/test'
import type { Listening } from '../devshell/pageServer'
import { startHouseholdPage } from './support/householdPage'
import { wavFile } from './support/wavFile'

test.describe.configure({ mode: 'default' }) // one build for both
let served: Listening
test.beforeAll(async () => {
  served = await startHouseholdPage()
})
test.afterAll(() => served.stop())

/** A tone of that many seconds. */
function tone(name: string, seconds: number) {
  const rate = 8000
  const sound = Float32Array.from({ length: rate * seconds }, (_, at) => 0.47 * Math.sin(at / 3))
  return { name, mimeType: 'audio/wav', buffer: wavFile(sound, rate) }
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const rowOf = (page: Page, name: string) =>
  page.getByRole('complementary').getByRole('listitem').filter({ hasText: name }).getByRole('button').first()
/** What the last action answered. */
const says = (page: Page, words: string) => expect(page.locator('.household-report')).toHaveText(words)

async function openHousehold(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const { mediaDevices } = navigator
    const open = mediaDevices.getUserMedia.bind(mediaDevices)
    mediaDevices.getUserMedia = async (wanted) => {
      await new Promise((resolve) => setTimeout(resolve, 1000)) // as real devices do
      return open(wanted)
    }
  })
  await page.goto(`http://localhost:${served.port}/?state=try`)
  await rowOf(page, 'Общий').click()
  await expect(page.getByRole('heading', { name: 'В каюте · 3' })).toBeVisible()
}

test('a household keeps its rooms, and locks one', async ({ page }) => {
  await openHousehold(page)
  await page.getByLabel('Название каюты').fill('Кино')
  await press(page, 'Создать')
  await press(page, 'Меню каюты Кино')
  await press(page, 'Клонировать каюту')
  await says(page, 'Копия каюты создана.')
  await press(page, 'Меню каюты Кино (копия)')
  await press(page, 'Заглушить каюту')
  await press(page, 'Пока не включу')
  await says(page, 'Каюта заглушена: пока не включу.')
  await press(page, 'Хранилище')
  await press(page, 'Меню каюты Игры')
  await press(page, 'Закрепить каюту вверху')
  await says(page, 'Не сохранилось на устройстве.')
  await press(page, 'Хранилище')
  await page.keyboard.press('Escape')
  await expect(page.getByRole('complementary').getByRole('listitem').first()).toContainText('закреплён')

  await page.getByLabel('Срок').selectOption('Неделя')
  await page.getByLabel('Новый пароль').fill('сезам')
  await press(page, 'Поставить')
  await says(page, 'Пароль поставлен на неделю.')
  await press(page, 'Выйти из каюты')
  await rowOf(page, 'Общий').click()
  await page.getByLabel('Пароль', { exact: true }).fill('другое')
  await press(page, 'Войти')
  await says(page, 'Пароль не подошёл.')
  await page.getByLabel('Пароль', { exact: true }).fill('сезам')
  await press(page, 'Войти')
  await expect(page.getByRole('heading', { name: 'В каюте · 3' })).toBeVisible()

  await page.getByRole('button', { name: /^Боря/ }).click()
  await page.getByLabel('Роль в семье').selectOption('Ребёнок')
  await says(page, 'Роль сохранена.')
  await press(page, 'Отключить')
  await says(page, 'Боря отключён от каюты.')
})

test('a household talks, points at a screen, listens and guesses', async ({ page }) => {
  test.slow() // music takes its time
  await openHousehold(page)

  const talk = page.getByRole('button', { name: 'Зажмите, чтобы говорить' })
  await talk.click() // let go before the microphone has opened
  await expect(page.getByRole('button', { name: 'Отпустить микрофон' })).toBeVisible()
  await expect(page.getByText('в эфире')).toBeHidden()
  await talk.hover()
  await page.mouse.down()
  await expect(page.getByRole('button', { name: 'Говорите…' })).toBeVisible()
  await expect(page.getByText('в эфире')).toBeVisible()
  await page.mouse.up()
  await expect(page.getByText('в эфире')).toBeHidden()

  await press(page, 'Смотреть')
  const tile = page.getByRole('group', { name: 'Вера: экран' })
  await tile.hover()
  await press(page, 'Указка')
  const picture = page.getByLabel(/^Указка: нажмите/)
  const { width, height } = (await picture.boundingBox())!
  await picture.click({ position: { x: 4, y: height / 2 } }) // the black edge of a picture of 4 to 3
  await expect(tile.getByText('Гость (вы)')).toBeHidden()
  for (let mark = 0; mark < 9; mark++) await picture.click({ position: { x: width / 2, y: height / 2 } })
  await expect(tile.getByText('Гость (вы)').first()).toBeVisible()
  await press(page, 'Убрать указку')

  await press(page, 'Включить звук')
  await press(page, 'Стать тремзором')
  await says(page, 'Вы тремзор каюты.')
  for (const [name, seconds] of [
    ['do.wav', 3],
    ['re.wav', 30],
  ] as const) {
    await page.getByLabel('Аудиофайл').setInputFiles(tone(name, seconds))
    await says(page, `«${name}» в очереди.`)
  }
  await expect(page.getByRole('heading', { name: 're.wav' })).toBeVisible() // the first one has ended
  await expect(page.getByText(/^0:0[2-5] \/ 0:30$/)).toBeVisible()
  const lyrics = (text: string) => ({ name: 're.lrc', mimeType: 'text/plain', buffer: Buffer.from(text) })
  await page.getByLabel('Файл текста LRC').last().setInputFiles(lyrics('[00:00.50]Раз\n[00:29.00]Два'))
  await expect(page.getByLabel('Караоке')).toHaveText('РазДва')

  await press(page, 'Угадай мелодию')
  await press(page, 'Знаю!')
  await says(page, 'Ещё не началось.')
  await expect(page.getByText('Слушайте и жмите, если узнали!')).toBeVisible()
  await press(page, 'Знаю!')
  await expect(page.getByText(/^Первым нажал: Гость\. Это был «(do|re)\.wav»\.$/)).toBeVisible()
  await expect(page.getByRole('button', { name: 'Продолжить' })).toBeVisible()
})
