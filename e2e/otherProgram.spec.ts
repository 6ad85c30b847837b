import { randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startProfanity } from '../space/profanity'
import { attach, savedAttachment } from './support/files'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test('files go both ways between us and a program by other people', async ({ people, space }) => {
  const [anna, carol] = await people('anna', 'carol')
  const page = await anna.opens()
  await signIn(page, anna)
  const home = mkdtempSync(join(tmpdir(), 'profanity-'))
  const there = await startProfanity(carol, space.port, home)
  try {
    await page.getByRole('button', { name: carol.name }).click()
    const ours = randomBytes(50_000)
    await attach(page, 'план.pdf', ours)
    const link = await there.reads(/aesgcm:\/\/\S+#[0-9a-f]{88}/)
    const kept = join(home, 'kept') // a folder: newer versions take any path for one
    mkdirSync(kept)
    there.types(`/msg ${anna.jid}`)
    there.types(`/url save ${link} ${kept}`)
    const hasOurs = () => readdirSync(kept).some((name) => readFileSync(join(kept, name)).equals(ours))
    await expect.poll(hasOurs).toBe(true)

    const theirs = randomBytes(50_000)
    writeFileSync(join(home, 'answer.zip'), theirs)
    there.types(`/sendfile ${join(home, 'answer.zip')}`)
    const saved = await savedAttachment(page, 'answer.zip')
    expect(saved.name).toBe('answer.zip')
    expect(saved.bytes.equals(theirs)).toBe(true)
  } finally {
    await there.stop()
    rmSync(home, { recursive: true, force: true })
  }
})
