// The room that the saves of a real project take, this one's own, beside Git before it packs. `npm run bench -- store-size=400`
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { HOUSE, inFolder, KELM } from './support/in-folder.mjs'

/**
 * `bench/run.mjs` passes `undefined` when no size was given, and then 60 holds.
 */
export default async function storeSize(saves = 60) {
  if (!existsSync(join(HOUSE, '.git'))) {
    console.log('this house has no history of its own here: nothing to measure')
    return
  }
  await inFolder(async folder => {
    const project = join(folder, 'project')
    const [source, loose] = [join(folder, 'source.git'), join(folder, 'loose.git')]
    mkdirSync(project)
    const who = { GIT_AUTHOR_NAME: 'a', GIT_AUTHOR_EMAIL: 'a', GIT_COMMITTER_NAME: 'a', GIT_COMMITTER_EMAIL: 'a' }
    // Both Git repositories work on the one folder `project`; the `GIT_DIR` of each call says
    // which of them is meant.
    const env = { ...process.env, ...who, HOME: folder, GIT_WORK_TREE: project }
    const run = (program, args, more = {}) =>
      execFileSync(program, args, { cwd: project, env: { ...env, ...more }, encoding: 'utf8', maxBuffer: 1e9 })
    const from = (...args) => run('git', args, { GIT_DIR: source })
    // With automatic packing Git could move objects into packs, and `size` would no longer count
    // them.
    const to = (...args) => run('git', ['-c', 'gc.auto=0', ...args], { GIT_DIR: loose })
    const kelm = (...args) => run(process.execPath, [KELM, '--offline', ...args])
    execFileSync('git', ['clone', '-q', '--bare', HOUSE, source])
    execFileSync('git', ['init', '-q', '--bare', loose])
    kelm('repository', 'create', 'vellorans://vault.velloran.example/bench')

    // Oldest first and along first parents only, which makes one straight line of saves even where
    // branches were merged.
    const all = from('rev-list', '--reverse', '--first-parent', 'HEAD').trim().split('\n').slice(0, saves)
    for (const save of all) {
      // This also removes the files that the save no longer has.
      from('read-tree', '-u', '--reset', save)
      // The engine keeps its store in the same folder, and that must not count for Git.
      to('add', '-A', '--', '.', ':!.quarn')
      // A save that changes nothing would otherwise make Git fail and `run` throw.
      to('commit', '-qm', 'a save', '--allow-empty')
      kelm('stage', '.', '--scan')
      kelm('commit', 'a save')
    }
    const ours = statSync(join(project, '.quarn', 'store.db')).size / 1024
    // Git gives `size` in KiB, which is why `ours` was divided by 1024. The colon in the pattern
    // keeps `size-pack:` from matching.
    const theirs = Number(/^size: (\d+)/m.exec(to('count-objects', '-v'))[1])
    console.log(`${all.length} saves: ${megabytes(ours)}; git before packing: ${megabytes(theirs)} (aim: no more)`)
    if (ours > theirs) throw new Error('the store takes more room than wanted')
  })
}

function megabytes(kilobytes) {
  return `${(kilobytes / 1024).toFixed(1)} MB`
}
