import type { Command } from 'commander'
import { firstFew } from '../../src/base/first-few.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { bringBackNow, pushNow, pushTo, settleFirstPush, waitForVerdict } from '../../src/vault/index.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { advise, answer, count, type Lines, refuseCall, shown } from '../answers/answer.ts'
import { someOption } from '../asked/list-option.ts'
import { type Asked, inProject } from '../asked/project-named.ts'
import { tellingOfClashes } from '../steps/new-clashes.ts'
import { tellOfFilled } from '../steps/own-files-filled.ts'
import { type Placing, publish } from '../steps/publish.ts'
import { pushThroughService } from '../steps/push-through-service.ts'
import { adviseOn } from '../steps/refusal-advice.ts'

type Options = Placing & {
  wait?: true
  settleFirst?: true
  to?: string
  only?: string[]
  message?: string
  revert?: true
  bringBack?: string[]
}

const GOES_ON = 'the background service sends it, and goes on trying while the cloud is out of reach'

export function push(command: Command): void {
  command
    .argument('[project]')
    .option('--wait', 'until the vault has merged what it took')
    .option('--settle-first', 'bring what others changed too beside your files, before anything is sent')
    .option('--to <branch>', 'save what has changed onto another branch, and stay on this one')
    .option('--only <a,b>', 'with --to: only these files', someOption)
    .option('-m, --message <text>', 'with --to: what that save is about')
    .option('--revert', 'with --to: take the changes back here')
    .option('--bring-back <a,b>', 'also these files, which were erased from the history', someOption)
    .option('--team <team>', 'at the first push: the team it goes to')
    .option('--public', 'at the first push: anyone with the link may open it')
    .option('--region <code>', 'at the first push: where it is kept')
    .option('--as <name>', 'at the first push: another address in the cloud')
    .addHelpText('after', '\nExample:\n  quarn push plans --wait')
    .action((project: string | undefined, options: Options) =>
      inProject([project], async asked => {
        const unfit = unfitOptions(asked, options)
        if (unfit) refuseCall(unfit)
        else if (options.to !== undefined) await sendTo(asked, options.to, options)
        else if (!isPublished(asked.root)) await publish(asked, options)
        else if (options.settleFirst) await settleFirst(asked)
        else await tellingOfClashes(asked, () => send(asked, options))
      }),
    )
}

/** Options that this push would pass over, which would then do something else than asked. */
function unfitOptions({ root, project }: Asked, options: Options): string | undefined {
  const given = (names: (keyof Options)[]) => names.filter(name => options[name] !== undefined)
  const listed = (names: string[]) => names.map(name => `--${name}`).join(', ')
  const ofOtherBranch = given(['only', 'message', 'revert'])
  if (options.to === undefined && ofOtherBranch.length > 0)
    return `${listed(ofOtherBranch)} only with --to <branch>: a push sends whole saves, and \`quarn commit\` chooses what goes into one`
  const ofFirstPush = given(['team', 'public', 'region', 'as'])
  if (ofFirstPush.length === 0 || (options.to === undefined && !isPublished(root))) return undefined
  return `${listed(ofFirstPush)} only at the first push, and ${shown(project.name)} is in the cloud already: \`quarn visibility ${shellWord(project.name)}\` tells and sets who can open it`
}

async function send(asked: Asked, { wait, bringBack }: Options): Promise<void> {
  const forUs = wait || bringBack ? undefined : await pushThroughService(asked.root)
  if (forUs) {
    answer(forUs, ({ outcome, pushed }) => (outcome ? sentWords({ outcome, pushed }) : GOES_ON))
    if (broughtOthers(forUs)) await tellOfFilled(asked.root)
    return adviseOn(forUs, asked)
  }
  const sent = await (bringBack ? bringBackNow(asked.root, bringBack) : pushNow(asked.root))
  const verdict = wait && sent.accepted && sent.save ? await waitForVerdict(asked.root, sent.save) : undefined
  answer({ ...sent, verdict }, () => [
    sentWords(sent),
    verdict?.verdict === 'merged' ? 'the vault merged it' : undefined,
    verdict?.verdict === 'waiting' ? 'the vault is still merging it: a later command tells how it went' : undefined,
    verdict?.verdict === 'superposed'
      ? `others changed the same files, and both versions are kept: ${(verdict.paths ?? []).map(shown).join(', ')}`
      : undefined,
  ])
  advise(sent.aside)
  if (broughtOthers(sent)) await tellOfFilled(asked.root)
  adviseOn(sent, asked)
}

/** Whether a push also brought what others had sent. */
function broughtOthers({ outcome }: { outcome?: string }): boolean {
  return outcome === 'merged' || outcome === 'fast-forwarded'
}

function sentWords({ outcome, pushed, accepted }: { outcome: string; pushed?: number; accepted?: boolean }): string {
  if (outcome === 'nothing') return 'everything was sent before'
  const saves = pushed ? `sent ${count(pushed, 'save')}` : 'sent'
  if (accepted) return `${saves}; the vault merges it with what others sent`
  return outcome === 'merged' ? `${saves}, merged with what others sent` : saves
}

async function sendTo(asked: Asked, to: string, { only, message, revert }: Options): Promise<void> {
  const sent = await pushTo(asked.root, to, {
    only,
    message,
    revert,
  })
  answer(sent, ({ branch, created, files, number }) => {
    const where = created ? `the new branch ${shown(branch)}` : shown(branch)
    return `${count(files.length, 'file')} saved onto ${where}${number ? `, as #${number}` : ''}`
  })
  const left = sent.ok && revert ? sent.files.filter(file => !sent.reverted.includes(file)) : []
  if (left.length > 0) advise(`not taken back here: ${firstFew(left.map(shown))}`)
  adviseOn(sent, asked)
}

async function settleFirst(asked: Asked): Promise<void> {
  const ended = await settleFirstPush(asked.root)
  answer(
    ended,
    ({ settled, push }): Lines => [
      settled.length > 0 ? `settled ${settled.map(shown).join(', ')}` : undefined,
      sentWords(push),
    ],
  )
  if (!ended.ok && 'clashes' in ended) advise(ended.clashes.map(path => `  ${shown(path)}`))
  adviseOn(ended, asked)
}
