/*
 * Tries the guard for file changes against real temporary folders, and for macOS and Windows
 * against made-up paths. A step is first judged as silent, to be asked or refused; what was agreed
 * is then judged again right before the act. Most later tests change a file or a link between
 * those two moments, or while a text is being saved, and check that nothing lands in the wrong
 * place. Each call of `home` gives a test its own folder and its own memory of what was agreed.
 */
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import type { Links } from '../base/real-of.ts'
import { runsOnOpen } from './runs-on-open.ts'
import {
  type GuardDeps,
  type GuardOp,
  type GuardStep,
  replaceText,
  stepsToAsk,
  verdict,
  whenAgreed,
} from './write-guard.ts'

/** A home folder with a project in it, and the application's data. */
function home() {
  const folder = tempFolder('guard')
  for (const name of ['project', 'documents', '.config/autostart', 'data/pasted']) {
    mkdirSync(join(folder, name), { recursive: true })
  }
  // 'project' is the only root. 'data' is protected, but 'data/pasted' inside it is open for
  // notes, so the guard has to let the narrower rule win. `agreed` starts empty and is shared by
  // all steps of one home.
  const deps: GuardDeps = {
    env: {
      platform: 'linux',
      home: folder,
      roots: [join(folder, 'project')],
      protectedDirs: [join(folder, 'data')],
      notes: join(folder, 'data/pasted'),
    },
    agreed: new Set(),
  }
  const at = (path: string) => join(folder, path)
  /** Makes steps as somebody does who says yes to everything, and meanwhile does something else. */
  const make = async <Done>(steps: GuardStep[], act: () => Done, meanwhile = () => {}) => {
    // `meanwhile` runs after the judgement and before the act, where the person would be thinking.
    // `whenAgreed` gets the list as it was asked and can so notice that a path now leads
    // elsewhere. A refusal returns before either runs.
    const judged = stepsToAsk(steps, deps)
    if (!judged.ok) return judged
    meanwhile()
    return whenAgreed(steps, judged.asked, deps, act)
  }
  const write = (path: string, text: string, { was, meanwhile }: { was?: string; meanwhile?(): void } = {}) =>
    make([{ op: 'write', path: at(path) }], () => replaceText(at(path), text, deps, was), meanwhile)
  return { folder, deps, at, make, write }
}

/**
 * Parts of the guard's reasons, matched with `toContain`, so the rest of the sentence may change.
 */
const PROGRAMS = 'a place that starts programs'
const OWN = "the app's own files"

// The third value is a kind of verdict, 'silent' or 'ask', or else part of a reason for refusing.
// '.config' is refused though it is no start place itself, because moving something there would
// replace the folder that holds one. Names are compared as a lenient disk or Git may read them:
// '.HG' and a '.git' with an invisible character in it are still asked about.
test.each<[GuardOp, string, string]>([
  ['write', 'project/new/deep/run.sh', 'silent'],
  ['mkdir', 'project/new', 'silent'],
  ['write', 'documents/a.txt', 'ask'],
  ['write', 'documents/a.SH', 'a program or script outside'],
  ['move-to', 'documents/a.desktop', 'a program or script outside'],
  ['move-from', 'documents/a.sh', 'ask'],
  ['mkdir', 'documents/new', 'a folder is made only inside'],
  ['write', '.config/autostart/..x.desktop', PROGRAMS],
  ['trash', '.zshrc', PROGRAMS],
  ['write', 'project/link/x.txt', PROGRAMS],
  ['write', 'project/to-profile', PROGRAMS],
  ['write', 'project/not-yet/x.txt', PROGRAMS],
  ['move-to', '.config', PROGRAMS],
  ['write', 'data/projects.json', OWN],
  ['trash', '.', OWN],
  ['move-from', '.', OWN],
  ['write', './data/projects.json', OWN],
  ['write', 'data/pasted/note.md', 'silent'],
  ['write', 'project/.git/config', 'ask'],
  ['move-to', 'project/sub/.HG', 'ask'],
  ['trash', 'project/.svn', 'ask'],
  ['write', 'project/.quarn/velloran-tmp/x', 'ask'],
  ['write', 'project/.kelm/config.toml', 'ask'],
  ['write', 'project/.g\u200cit/config', 'ask'],
  ['write', 'project/.claude/settings.json', 'ask'],
  ['move-to', 'project/sub/.cursor', 'ask'],
  ['write', 'project/.claude/commands/plan.md', 'silent'],
  ['write', 'project/.gitignore', 'silent'],
  ['mkdir', 'project/.git/new', 'silent'],
  ['write', 'project/a:b.txt', 'silent'],
])('%s at %s: %s', (op, path, expected) => {
  const { deps, at } = home()
  symlinkSync(at('.config/autostart'), at('project/link'))
  symlinkSync(at('.bashrc'), at('project/to-profile'))
  // Neither is there yet; written through the link, it would be.
  symlinkSync('../.config/systemd', at('project/not-yet'))
  // A home folder that is a project itself opens nothing more.
  if (path.startsWith('.')) deps.env.roots.push(deps.env.home)
  const found = verdict(op, at(path), deps.env)
  // Only a refusal carries a reason; the other verdicts are compared by their kind.
  expect(found.kind === 'refuse' ? found.why : found.kind).toContain(expected)
})

test('on macOS no file is reached by the second name that all of them have there', () => {
  const ann = '/Users/ann'
  const env = { platform: 'darwin' as const, home: ann, roots: [], protectedDirs: [`${ann}/data`] }
  // The path for 'data/projects.json' becomes '/System/Volumes/Data/Users/ann/data/projects.json'
  // and has to count as inside '/Users/ann/data'. None of it needs to exist.
  const why = (path: string) => verdict('write', `/System/Volumes/Data${ann}/${path}`, env)
  expect(why('Library/LaunchAgents/x.plist')).toMatchObject({ why: expect.stringContaining(PROGRAMS) })
  expect(why('data/projects.json')).toMatchObject({ why: expect.stringContaining(OWN) })
})

describe('on Windows', () => {
  const me = 'C:\\Users\\me'
  const startup = `${me}\\AppData\\Roaming\\Microsoft\\Windows\\Start Menu\\Programs\\Startup`
  const env = {
    platform: 'win32' as const,
    home: me,
    appData: `${me}\\AppData\\Roaming`,
    programData: 'C:\\ProgramData',
    roots: ['C:\\plans'],
    protectedDirs: [`${me}\\AppData\\Roaming\\velloran`],
  }
  /** A disk that knows its folders in any letter case, and one of them by a short name. */
  const there = new Map([
    ['C:\\', 'C:\\'],
    ['C:\\plans', 'C:\\Plans'],
    [startup, startup],
  ])
  // Answers from the map above instead of the real disk, so the Windows rules can be tried on any
  // system.
  const links: Links = {
    real(path) {
      // 'STARTM~1' is first written out as 'Start Menu', then letter case is dropped. So the short
      // form of the startup folder finds its entry and comes back under its long name.
      const whole = path.replace(/STARTM~1/i, 'Start Menu').toLowerCase()
      for (const [name, real] of there) if (name.toLowerCase() === whole) return real
      throw new Error('ENOENT')
    },
    // This disk holds no links.
    target: () => {
      throw new Error('ENOENT')
    },
  }

  // Windows drops a dot at the end of a name, so 'powershell.' is the profile folder and 'x.PS1.'
  // a script. 'console.txt' only begins like the device 'con' and passes. '.zshrc' is merely asked
  // about, since Windows has no such start place.
  test.each([
    [`${startup}\\x.txt`, PROGRAMS],
    [`${me}\\AppData\\Roaming\\Microsoft\\Windows\\STARTM~1\\Programs\\Startup\\x.txt`, PROGRAMS],
    [`${me}\\documents\\powershell.\\profile.ps1`, PROGRAMS],
    ['c:\\PLANS\\a\\run.bat', 'silent'],
    ['c:/plans/notes.txt:hidden', 'a stream after a colon'],
    ['\\\\?\\C:\\plans\\a.txt', 'a device path'],
    ['//./pipe/x', 'a device path'],
    ['C:\\plans\\con .txt', 'a reserved device name'],
    ['C:\\plans\\lpt¹\\a', 'a reserved device name'],
    ['C:\\plans\\console.txt', 'silent'],
    [`${me}\\x.PS1.`, 'a program or script outside'],
    [`${me}\\.zshrc`, 'ask'],
    ['  ', 'no path named'],
    ['C:\\plans\\a\0.txt', 'a path with a null in it'],
  ])('a write at %s: %s', (path, expected) => {
    const found = verdict('write', path, env, links)
    expect(found.kind === 'refuse' ? found.why : found.kind).toContain(expected)
  })
})

test('a yes counts for what was asked: of a file that may be saved again, it is no yes to lose it', async () => {
  const { deps, at, make, write } = home()
  // Gives what the person would still be asked, as 'op path' within the home folder: an empty list
  // if all is settled, or the reason if it is refused.
  const asks = (...steps: [GuardOp, string][]) => {
    const judged = stepsToAsk(
      steps.map(([op, path]) => ({ op, path: at(path) })),
      deps,
    )
    return judged.ok ? judged.asked.map(({ op, real }) => `${op} ${real.slice(at('/').length)}`) : judged.error
  }
  // A move is two steps, and the person is asked about both ends.
  expect(asks(['move-from', 'documents/a.txt'], ['move-to', 'documents/b.txt'])).toEqual([
    'move-from documents/a.txt',
    'move-to documents/b.txt',
  ])
  // One refused step refuses the whole list, so nobody is asked about the harmless half.
  expect(asks(['move-from', 'documents/a.txt'], ['move-to', '.bashrc'])).toContain(PROGRAMS)
  expect(await write('documents/taxes.txt', '1')).toEqual({ ok: true })
  // The yes to the first save is remembered for this file.
  expect(asks(['write', 'documents/taxes.txt'])).toEqual([])
  const trash: GuardStep = { op: 'trash', path: at('documents/taxes.txt') }
  expect(asks(['trash', 'documents/taxes.txt'])).toEqual(['trash documents/taxes.txt'])
  expect(await make([trash], () => 'gone')).toBe('gone')
  // Even a yes to this very deed does not count for the next time: what is trashed is asked about
  // anew.
  expect(asks(['trash', 'documents/taxes.txt'])).toHaveLength(1)
  // Git does what stands there: each text is another deed.
  mkdirSync(at('project/.git'))
  expect(await write('project/.git/config', '1')).toEqual({ ok: true })
  expect(asks(['write', 'project/.git/config'])).toHaveLength(1)
})

test('a saved file keeps its rights and the links to it, and nothing is left beside it', async () => {
  const { at, write } = home()
  writeFileSync(at('project/run.sh'), 'old')
  // Creating a file with these rights is not enough, as a usual umask takes the group's right to
  // write from 0o775.
  chmodSync(at('project/run.sh'), 0o775)
  // Both saves run at once and need separate files beside the target. Either text may come last.
  const saves = ['one', 'two'].map(text => write('project/run.sh', text))
  expect(await Promise.all(saves)).toEqual([{ ok: true }, { ok: true }])
  expect(readFileSync(at('project/run.sh'), 'utf8')).toMatch(/one|two/)
  expect(statSync(at('project/run.sh')).mode & 0o7777).toBe(0o775)
  symlinkSync('run.sh', at('project/link'))
  expect(await write('project/link', 'three')).toEqual({ ok: true })
  expect(readFileSync(at('project/run.sh'), 'utf8')).toBe('three')
  // The link is still there, so the save replaced its target and not the link, and no file of a
  // save is left over.
  expect(readdirSync(at('project'))).toEqual(['link', 'run.sh'])
})

test('a text that is to replace another one leaves what was typed since', async () => {
  const { at, write } = home()
  writeFileSync(at('project/a.txt'), 'read')
  // Not awaited, so that the file can change while the save is under way.
  const saved = write('project/a.txt', 'new', { was: 'read' })
  // It waits for the disk by now.
  writeFileSync(at('project/a.txt'), 'typed')
  expect(await saved).toMatchObject({ ok: false, error: /changed meanwhile/ })
  expect(readFileSync(at('project/a.txt'), 'utf8')).toBe('typed')
  // The refusal is not lasting: with the text that now stands there the save goes through.
  expect(await write('project/a.txt', 'new', { was: 'typed' })).toEqual({ ok: true })
  expect(readdirSync(at('project'))).toEqual(['a.txt'])
})

test('a folder is not written over, and a file whose name is as long as can be is saved', async () => {
  const { write } = home()
  expect(await write('project', 'x')).toEqual({ ok: false, error: 'not saved: that is not a file' })
  // 255 is the longest name that common file systems take, so the file written beside it cannot
  // just add to the name.
  const long = `project/${'x'.repeat(255)}`
  expect(await write(long, 'x')).toEqual({ ok: true })
  // A missing folder is not made on the way; the error of the system is passed on.
  expect(await write('project/none/a.txt', 'x')).toMatchObject({ error: /^not saved: ENOENT/ })
})

// The first place would have been allowed after a question, but it is not the one that was asked
// about. The second is refused whoever agrees.
test.each([
  ['documents/two', 'not saved: the place this file stands changed while you were asked; save again'],
  ['.config/autostart', expect.stringContaining(PROGRAMS)],
])('a link that is exchanged for one to %s while the person is asked leads nowhere', async (place, error) => {
  const { at, write } = home()
  mkdirSync(at('documents/one'))
  mkdirSync(at('documents/two'))
  symlinkSync(at('documents/one'), at('documents/link'))
  const meanwhile = () => {
    rmSync(at('documents/link'))
    symlinkSync(at(place), at('documents/link'))
  }
  expect(await write('documents/link/a.txt', 'x', { meanwhile })).toEqual({ ok: false, error })
  // The error alone would not show that nothing had been written before it.
  expect(readdirSync(at(place))).toEqual([])
})

test('a yes to save a file is none to move to the bin what leads there meanwhile', async () => {
  const { at, make } = home()
  for (const name of ['taxes.txt', 'old.txt']) writeFileSync(at(`documents/${name}`), '1')
  const steps: GuardStep[] = [
    { op: 'write', path: at('documents/taxes.txt') },
    { op: 'trash', path: at('documents/old.txt') },
  ]
  // Afterwards both steps lead to 'taxes.txt', which was agreed to, but only for writing.
  // Comparing paths without the deed would let the file go to the bin.
  const meanwhile = () => {
    rmSync(at('documents/old.txt'))
    symlinkSync(at('documents/taxes.txt'), at('documents/old.txt'))
  }
  expect(await make(steps, () => 'done', meanwhile)).toMatchObject({ ok: false })
})

test('a folder that is exchanged while the text is written leads nowhere', async () => {
  const { at, write } = home()
  mkdirSync(at('project/new'))
  const saved = write('project/new/x.desktop', 'x')
  // It has been judged by then, and nothing is written before the next turn.
  for (let step = 0; step < 10; step++) await undefined
  renameSync(at('project/new'), at('project/old'))
  symlinkSync(at('.config/autostart'), at('project/new'))
  expect(await saved).toMatchObject({ ok: false })
  expect(readdirSync(at('.config/autostart'))).toEqual([])
})

test('a file runs on opening by its own name or by that of its target', () => {
  // The path ends in '.pdf'; only the target's ending, lowered to '.exe', gives it away.
  expect(runsOnOpen('/a/report.pdf', '/b/setup.EXE', 'linux')).toBe(true)
  // It holds a command for the terminal of macOS.
  expect(runsOnOpen('/a/plan.terminal', '/a/plan.terminal', 'darwin')).toBe(true)
  // 'gradlew' has no ending, so being runnable decides it on macOS. 'LICENSE' has none either, but
  // is not runnable.
  expect(runsOnOpen('/a/gradlew', '/a/gradlew', 'darwin', true)).toBe(true)
  expect(runsOnOpen('/a/LICENSE', '/a/LICENSE', 'darwin', false)).toBe(false)
  // With dots and blanks at the end taken off, 'x.cmd. .' reads 'x.cmd'.
  expect(runsOnOpen('C:\\a\\x.cmd. .', 'C:\\a\\x', 'win32')).toBe(true)
  // A name whose only dot comes first has no ending. That shells run this file by themselves is
  // the concern of the start places, not of opening it.
  expect(runsOnOpen('/home/me/.bashrc', '/home/me/.bashrc', 'linux')).toBe(false)
})
