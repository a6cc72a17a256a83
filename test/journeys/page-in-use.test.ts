/*
 * Starts the application twice for one person: the first run fetches a page that the cloud has
 * just published, the second serves it. A script in that page then uses the members, and the test
 * compares their answers and the files they leave in the person's data folder.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Application, startApplication } from '../support/application.ts'
import { startCloud } from '../support/cloud.ts'
import { newPerson } from '../support/person.ts'
import { tempFolder } from '../support/temp-folder.ts'
import { testPage } from '../support/test-page.ts'

const stop = async (app: Application) => {
  // Waiting for the end matters, since the next start uses the same data folder.
  app.process.kill('SIGTERM')
  await app.ended
}

test('a newer page is fetched from the cloud, served from the next start on, and works with what is here', async () => {
  const [cloud, page, ann] = [await startCloud(), await testPage(), newPerson('ann')]
  const folder = tempFolder('page')
  mkdirSync(join(folder, 'app'))
  for (const name of ['index.html', 'app/index.html']) writeFileSync(join(folder, name), page.html)
  const build = cloud.publishInterface(folder)
  const first = startApplication(ann, ['--hidden'], { ...cloud.env, VELLORAN_PACE: '0.01' })
  await first.logged(`[ui-update] staged build ${build}`)
  await stop(first)

  // An AI agent may have started it.
  const second = startApplication(ann, ['--hidden'], { ...cloud.env, CLAUDECODE: '1' })
  expect(await page.run('return document.title')).toBe('test')
  // Polled, because the record may settle only some time after the page shows.
  await expect
    .poll(() => JSON.parse(readFileSync(join(ann.userData, 'ui-current.json'), 'utf8')))
    .toMatchObject({ build, booting: 0 })

  const said = await page.run(`
    const api = velloranAPI
    electronAPI.setBootLook({ theme: 'dark', bg: '#10161a', ink: '#e3eaee' })
    await api.setSettings({ zoomFactor: 1.5 })
    await api.storeWrite('settings', '{"theme":"dark"}')
    await api.advancedShortcutsSet([{ id: 'x' }])
    const note = await api.stagedNote('# Plan')
    return [
      await api.zoomSet(0.9), await api.storeRead('settings'), (await api.advancedShortcutsGet()).shortcuts,
      await api.readFile(note.path), await api.updater.checkNow(), await api.updater.applyNow(),
      await api.writeFile('${ann.home}/.bashrc', 'x').catch(error => error.message),
    ]`)
  // Answers are matched by position with the list that the script returns. The stored settings
  // come back as the text that was written, not as an object.
  expect(said).toEqual([
    0.9,
    '{"theme":"dark"}',
    [{ id: 'x' }],
    '# Plan',
    { ok: true, dev: true },
    { ok: false, error: 'no newer version is ready to install' },
    expect.stringContaining('refused: that is a place that starts programs'),
  ])
  // The refusal has to come before anything is written, not after.
  expect(existsSync(join(ann.home, '.bashrc'))).toBe(false)
  // `plans` is put on the window because each script has its own scope, and the next one needs the
  // path.
  await page.run(`
    window.plans = (await velloranAPI.vaultCreateProject('Plans', '')).path
    await velloranAPI.writeFile(plans + '/plan.txt', 'pump')
    await velloranAPI.vaultSaveNow(plans, 'a pump', { all: true })`)
  const saves = () => page.run<object[]>('return (await velloranAPI.vaultHistoryPage(plans, null, 1)).rows')
  await expect.poll(saves).toHaveLength(1)
  // CLAUDECODE was set for this start, yet a save made from the page does not carry `by`.
  expect((await saves())[0]).not.toHaveProperty('by')
  expect(JSON.parse(readFileSync(join(ann.userData, 'boot-look.json'), 'utf8')).bg).toBe('#10161a')
  await stop(second)
})
