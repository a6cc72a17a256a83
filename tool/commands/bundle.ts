import { resolve } from 'node:path'
import type { Command } from 'commander'
import { formatBytes, parseSize } from '../../src/base/sizes.ts'
import { firstFew } from '../../src/base/texts.ts'
import { bundleClone, bundleCreate, bundleListHeads, bundleVerify, projectExport } from '../../src/vault/index.ts'
import { advise, answer, count, refuse, refuseCall, shown } from '../answer.ts'
import { filledLeftOutWords } from '../left-out-words.ts'
import { someOption, wholeNumber } from '../option-values.ts'
import { drawProgress } from '../progress.ts'
import { inProject } from '../project-named.ts'
import { notSentWords } from '../unsent-words.ts'
import { intentOf, type Placing } from './push.ts'

type Options = Placing & {
  output?: string
  branches?: string[]
  since?: number
  split?: string
  into?: string
  name?: string
}

type Work = (words: string[], options: Options) => Promise<void> | void

const ACTIONS: Record<string, Work> = {
  create: (words, options) => inProject(words, ({ root }) => create(root, options)),
  memory: (words, { output }) =>
    inProject(words, async ({ root }) => {
      const written = await projectExport(root, output ? { out: resolve(output) } : {})
      answer(written, ({ file, tags, threads }) => `${shown(file)}: ${count(tags, 'tag')}, ${count(threads, 'thread')}`)
    }),
  verify: ofOne(async file => {
    const read = await bundleVerify(file)
    answer(
      read,
      ({ project, saves, bytes }) => `whole: ${shown(project)}, ${count(saves, 'save')}, ${formatBytes(bytes)}`,
    )
    if (!read.ok) advise((read.bad ?? []).map(path => `  ${shown(path)}`))
  }),
  heads: ofOne(async file => {
    answer(await bundleListHeads(file), ({ project, branches }) => [
      shown(project),
      ...branches.map(({ name, head, revision }) => `  ${shown(name)}  #${head}  ${String(revision).slice(0, 12)}`),
    ])
  }),
  clone: ofOne(async (file, { into, name, ...placing }) => {
    const intent = await intentOf(placing)
    if (typeof intent === 'string') return refuse(intent)
    const made = await bundleClone(file, { ...(into && { into: resolve(into) }), name, intent })
    answer(made, done => `${shown(done.name)} is a project now: ${shown(done.path)}, ${count(done.saves, 'save')}`)
  }),
}

function ofOne(work: (file: string, options: Options) => Promise<void>): Work {
  return ([file, ...more], options) => {
    if (!file) return refuseCall('which bundle?')
    if (more.length === 0) return work(file, options)
    refuseCall(`one bundle, without ${more.map(shown).join(' ')}: with clone, --into says where it goes`)
  }
}

export function bundle(command: Command): void {
  command
    .usage('create|memory [project] [options]\n       quarn bundle verify|heads|clone <file> [options]')
    .argument('<words...>')
    .option('-o, --output <file>', 'with create and memory: the file to write')
    .option('--branches <a,b>', 'with create: only these branches', someOption)
    .option('--since <save>', 'with create: the history from this save on', wholeNumber)
    .option('--split <size>', 'with create: in parts of this size, as in 700MB')
    .option('--into <folder>', 'with clone: the new project')
    .option('--name <name>', 'with clone: what it is called')
    .option('--team <team>', 'with clone: the team it goes to once you send it')
    .option('--public', 'with clone: anyone with its link may open it then')
    .option('--region <code>', 'with clone: where it is kept then')
    .addHelpText(
      'after',
      `
A bundle is a whole project of the cloud with its history, as a file. What that does not hold, the project's tags and what
its team wrote about it, goes into a file of its own with \`memory\`.

Examples:
  quarn bundle create plans -o plans.bundle
  quarn bundle clone plans.bundle --into second`,
    )
    .action(([action = '', ...words]: string[], options: Options) => {
      const work = Object.hasOwn(ACTIONS, action) ? ACTIONS[action] : undefined
      return work ? work(words, options) : refuseCall(`${Object.keys(ACTIONS).join(', ')}? Not ${shown(action)}`)
    })
}

async function create(root: string, { output, branches, since, split }: Options): Promise<void> {
  if (!output) return refuseCall('which file does it go to? Say -o <file>')
  const size = split === undefined ? undefined : parseSize(split)
  if (typeof size === 'string') return refuseCall(`${split} is no size, as in 700MB`)
  const made = await bundleCreate(root, {
    out: resolve(output),
    branches,
    ...(since !== undefined && { since }),
    ...(size !== undefined && { split: size }),
    onLine: drawProgress,
  })
  answer(
    made,
    ({ files, saves, bytes }) => `${firstFew(files.map(shown))}: ${count(saves, 'save')}, ${formatBytes(bytes)}`,
  )
  if (made.ok) advise([await notSentWords(root), await filledLeftOutWords(root)])
}
