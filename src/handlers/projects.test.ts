/*
 * Runs the project handlers as a page would, by channel name, against a real vault that all tests
 * share. `page.says` holds what the person answers to choosers and questions, `page.asked`
 * collects what they were asked, and `shown` what the file manager was told. Answers and projects
 * stay from one test to the next, so a test sets the answers that it depends on, and empties
 * `page.asked` or looks only at its end.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { askingPage } from '../../test/support/asking-page.ts'
import { folderWith, writeAt } from '../../test/support/folder-with.ts'
import { become, newPerson } from '../../test/support/person.ts'
import { RESIDENT_ENGINE, realCopy } from '../../test/support/real-copy.ts'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { projectNewsChannels, projectsChannels } from '../channels/projects.ts'
import type { Choice } from '../desktop/desktop.ts'
import { tellTreeChanged } from '../vault/engine/tree-changes.ts'
import { noteClone } from '../vault/folders/folder-for-copy.ts'
import { addFolder, startVault } from '../vault/index.ts'
import { projectNewsHandlers, projectsHandlers } from './projects.ts'

const ann = newPerson('Ann')
become({ ...ann, env: { ...ann.env, ...RESIDENT_ENGINE, VELLORAN_MIN_FREE_BYTES: '0' } })
startVault()

const page = askingPage()
const shown: string[] = []
const shell = {
  openPath: async (path: string) => void shown.push(`opened ${path}`),
  showInFolder: (path: string) => void shown.push(`selected ${path}`),
}
const facts = { folder: (name: string) => join(ann.home, name) }
// The handlers take just these two parts of the desktop; `never` lets the test leave out the rest
// of them.
page.has(projectsChannels, projectsHandlers({ shell, facts } as never))
page.has(projectNewsChannels, projectNewsHandlers)

test('a folder that Velloran suggested needs no warning', async () => {
  const own = join(ann.home, 'pictures/My paintings')
  writeAt(join(own, 'fish.png'), '')
  const { suggestions } = await page.ask<{ suggestions: object[] }>('vault:projects-state')
  expect(suggestions).toMatchObject([{ path: own, name: 'My paintings' }])
  // Nobody has said yes here, so the folder is asked about but not added. A later test counts on
  // that when it expects a single project.
  await page.ask('vault:add-folder', own)
  // `splice(0)` hands over the questions and empties the list for the next test.
  expect(page.asked.splice(0)).toMatchObject([{ text: 'Keep the history of My paintings?', calm: true }])
})

test('half a copy that a killed clone left is not offered, nor taken up as a project', async () => {
  const half = join(ann.home, 'pictures/Half')
  noteClone(half, join(ann.home, 'pictures', `.velloran-partial-${'a'.repeat(32)}`), 'a'.repeat(32))
  // With an id in it the folder looks like one with a finished history; what tells it apart is the
  // note made above.
  writeAt(join(half, '.quarn/id'), 'id')
  const { suggestions } = await page.ask<{ suggestions: object[] }>('vault:projects-state')
  expect(suggestions).not.toContainEqual(expect.objectContaining({ path: half }))
  page.says.choice = () => [half]
  const refused = { ok: false, error: expect.stringContaining('getting it once more goes on from there') }
  expect(await page.ask('vault:add-folder', '')).toEqual(refused)
  // A chooser is recorded with `what`, a question with `text`. The chooser did open, but the
  // refusal came without a question.
  expect(page.asked.splice(0).filter(box => 'text' in box)).toEqual([])
  // The answer would otherwise last into the next test, which begins with a chooser that is closed
  // without a choice.
  page.says.choice = () => []
})

test('a folder chosen in the dialog becomes a project, of one that the page names the person is asked', async () => {
  const folder = folderWith('chosen', { 'a.txt': 'a' })
  expect(await page.ask('vault:add-folder', '')).toEqual({ ok: false, error: 'canceled' })
  page.says.choice = () => [folder]
  // 5 is no path, so it counts as none named, and the chooser opens.
  expect(await page.ask('vault:add-folder', 5)).toEqual({ ok: true })
  const { projects } = await page.ask<{ projects: { path: string }[] }>('vault:projects-state')
  expect(projects.map(({ path }) => path)).toEqual([folder])

  page.asked.length = 0
  const named = folderWith('named', { 'b.txt': 'b' })
  // Saying no to a question reads differently from closing a chooser, which gives `canceled`.
  const cancelled = { ok: false, error: 'not done: you cancelled it' }
  expect(await page.ask('vault:add-folder', named)).toEqual(cancelled)
  expect(await page.ask('vault:create-project', 'New', named)).toEqual(cancelled)
  expect(await page.ask('vault:add-to-project', folder, join(named, 'b.txt'))).toEqual(cancelled)
  // An empty path is refused before anybody is asked, which is why four calls leave three
  // questions.
  expect(await page.ask('vault:relocate-project', folder, '')).toEqual({ ok: false, error: 'refused: no path named' })
  expect(page.asked.map(box => 'text' in box && box.text)).toEqual([
    `Make a project of ${named}?`,
    `Make a project of ${named}?`,
    `Move ${join(named, 'b.txt')}?`,
  ])
  page.says.yes = () => true
  expect(await page.ask('vault:project-from-paths', named, [join(folder, 'a.txt')], '')).toMatchObject({ ok: true })
  // The file was moved out of the first project into the new one, after a yes.
  expect(existsSync(join(named, 'a.txt'))).toBe(true)
})

test('a history that was made elsewhere is opened only when the person says so', async () => {
  const { root } = realCopy(newPerson('Bob'), 'received')
  page.says.choice = () => [root]
  page.says.yes = () => false
  const question = { text: `Take up the history that ${root} brings?` }
  const ids = join(root, '.quarn/id')
  // Everybody on a project knows its id, and may send a history of their own making with it.
  const shared = realCopy(ann, 'shared').root
  // Makes the id of this copy one that the vault knows, for the second case below.
  await addFolder(shared, { awaitImport: true })
  // The cases build on each other and need this order: the id is replaced, then removed, which
  // frees its place for the pipe, and at last the whole folder gets its other name.
  for (const id of ['its own', 'that of a project here', 'none', 'a pipe', 'in the other folder']) {
    if (id === 'none') rmSync(ids)
    // Nobody writes to it: read as a file, it would be waited for without end.
    else if (id === 'a pipe') process.platform === 'win32' || execFileSync('mkfifo', [ids])
    // The engine takes that for its own, too.
    else if (id === 'in the other folder') renameSync(join(root, '.quarn'), join(root, '.kelm'))
    else if (id !== 'its own') copyFileSync(join(shared, '.quarn/id'), ids)
    // The folder is chosen, but the question after it gets a no, so nothing is added and the next
    // case starts from the same place.
    expect(await page.ask('vault:add-folder', '')).toEqual({ ok: false, error: 'canceled' })
    expect(page.asked.slice(-2)).toMatchObject([{ what: 'folder' }, question])
  }
})

test('the home folder, where choosers begin, becomes a project only when the person means that', async () => {
  page.says.choice = () => [ann.home]
  page.says.yes = () => false
  expect(await page.ask('vault:add-folder', '')).toEqual({ ok: false, error: 'canceled' })
  expect(page.asked.at(-1)).toMatchObject({ text: 'Keep the history of your whole home folder?' })
})

test('the folder chooser begins at the nearest folder there is, and the page may write into the choice', async () => {
  const home = tempFolder('home')
  const starts: unknown[] = []
  page.says.choice = (choice: Choice) => {
    starts.push(choice.start)
    return [home]
  }
  // The first climbs two steps to `home`, the second is there already. `/none/such` climbs until
  // nothing is left, and the empty one has nothing to climb, so both leave the start open.
  for (const start of [join(home, 'none', 'such'), home, '/none/such', '']) {
    expect(await page.ask('vault:pick-folder', null, start)).toEqual({ ok: true, path: home })
  }
  expect(starts).toEqual([home, home, undefined, undefined])
  page.says.yes = () => false
  // The person would say no to any question now. That it works shows that picking `home` already
  // allowed what is made inside it.
  expect(await page.ask('vault:create-project', 'Plans', join(home, 'plans'))).toMatchObject({ ok: true })
})

test('a folder opens in the file manager, a file is shown in its folder', async () => {
  const folder = folderWith('shown', { 'a.txt': '' })
  // A folder by its kind, but macOS would start it as a program if it were opened, so it has to be
  // selected like a file.
  mkdirSync(join(folder, 'Tool.app'))
  for (const path of [folder, join(folder, 'a.txt'), join(folder, 'Tool.app'), '']) {
    await page.ask('vault:open-folder', path)
  }
  // Four paths were asked for, and the empty one left no trace.
  expect(shown).toEqual([
    `opened ${folder}`,
    `selected ${join(folder, 'a.txt')}`,
    `selected ${join(folder, 'Tool.app')}`,
  ])
})

test('changes in a project reach the page from when it first asks for them', async () => {
  const { root } = realCopy(ann, 'watched')
  const change = async (name: string) => {
    tellTreeChanged(root)
    await page.ask('vault:add-to-project', root, folderWith('more', { [name]: '' }))
    // Leaves time for news that comes late. Without it, the empty list below could just mean that
    // nothing had arrived yet.
    await wait(600)
  }
  await change('a.txt')
  expect(page.heard('vault:tree-changed')).toEqual([])
  expect(await page.ask('vault:tree-subscribe')).toBe(true)
  // Subscribing also answers how many transfers run. Waiting for 0 keeps those of the first change
  // out of the counts checked at the end.
  await expect.poll(() => page.ask('vault:transfers-subscribe')).toBe(0)
  await change('b.txt')
  await expect.poll(() => page.heard('vault:tree-changed')).toContain(root)
  expect(page.heard('vault:transfers').slice(-2)).toEqual([1, 0])
})
