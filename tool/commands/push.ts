import { setTimeout as wait } from 'node:timers/promises'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { firstFew } from '../../src/base/texts.ts'
import { startEnvironment } from '../../src/install/start-environment.ts'
import { shareLink } from '../../src/vault/cloud/share-links.ts'
import {
  bringBackNow,
  hostedAccess,
  isRegion,
  lastPushOf,
  placementNames,
  publishToHosted,
  publishToVault,
  pushNow,
  pushQueued,
  pushTo,
  regionRefusal,
  settleFirstPush,
  waitForVerdict,
} from '../../src/vault/index.ts'
import { slugFor, takeAddress } from '../../src/vault/projects/cloud-address.ts'
import type { PublishIntent } from '../../src/vault/projects/project-record.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { readAccount } from '../account.ts'
import { advise, adviseOn, answer, count, type Lines, refuse, refuseCall, shown } from '../answer.ts'
import { signInIdentity } from '../logins.ts'
import { someOption } from '../option-values.ts'
import { type Asked, inProject } from '../project-named.ts'
import { unsentWords } from '../unsent-words.ts'
import { tellOfFilled } from './subprojects.ts'

/** What a person may choose for a project's new cloud copy. */
export type Placing = { team?: string; public?: true; region?: string; as?: string }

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
        else await send(asked, options)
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
  const name = shellWord(project.name)
  const way =
    options.team || options.region
      ? `\`quarn republish ${name}\` takes it, and begins a new cloud copy there, without the history`
      : options.public
        ? `\`quarn visibility ${name}\` tells and sets who can open it`
        : 'its address stays as it is'
  return `${listed(ofFirstPush)} only at the first push, and ${shown(project.name)} is in the cloud already: ${way}`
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

/** Makes a project's cloud copy and sends everything there. */
async function publish(asked: Asked, placing: Placing): Promise<void> {
  const { root, project } = asked
  const intent = await intentOf(placing)
  if (typeof intent === 'string') return refuse(intent)
  const placement = await placementNames(root)
  // No team could take one that cannot be sent again.
  const isGone = project.cloudDeletedAt !== undefined || project.remoteGoneAt !== undefined
  if (!isGone && !intent.team && placement?.choose) {
    const teams = placement.choose.map(team => `--team ${shellWord(shown(team))}`)
    return refuse(`which team does it go to? Say ${teams.join(' or ')}`)
  }
  if (placing.as) takeAddress(root, placing.as)
  const isPublic = intent.publicLink ?? placement?.publicLink === true
  const published = await (isPublic ? publishToHosted : publishToVault)(root, intent)
  // An address that is this project's already keeps who may open it.
  const access = published.ok ? await hostedAccess(root) : null
  const link = shareLink(slugFor(root))
  answer(published, () => [
    `${shown(project.name)} is in the cloud now`,
    access?.publicLink ? `anyone can open it with ${link}` : `its team takes a copy with \`quarn clone ${link} --all\``,
  ])
  adviseOn(published, asked)
}

/** The choices as the cloud takes them, or why they are none. */
export async function intentOf({ team, public: open, region }: Placing): Promise<PublishIntent | string> {
  if (region !== undefined && !isRegion(region)) return regionRefusal(region)
  const asked = team === undefined ? undefined : await teamNamed(team)
  if (typeof asked === 'string') return asked
  return { ...(asked && { team: asked.id }), ...(open && { publicLink: true }), region }
}

async function teamNamed(named: string): Promise<{ id: string } | string> {
  const { teams, message } = (await readAccount('/api/teams')) as {
    teams?: { id: string; name: string }[]
    message?: string
  }
  if (!teams) return `your teams could not be read: ${message ?? 'the cloud did not list them'}`
  const team = teams.find(({ id, name }) => id === named || name.toLowerCase() === named.toLowerCase())
  return team ?? `you are in no team named ${shown(named)}`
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

async function send(asked: Asked, { wait, bringBack }: Options): Promise<void> {
  const forUs = wait || bringBack ? undefined : await pushThroughService(asked.root)
  if (forUs) {
    answer(forUs, ({ outcome, pushed }) => (outcome ? sentWords({ outcome, pushed }) : GOES_ON))
    advise(await unsentWords(asked.root, asked.project.name))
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
  advise(await unsentWords(asked.root, asked.project.name))
  if (broughtOthers(sent)) await tellOfFilled(asked.root)
  adviseOn(sent, asked)
}

/** So long a person waits to hear how the push went; the service goes on without them. */
const HEAR_MS = 10_000
const LOOK_MS = 100

type PushedForUs =
  | { ok: true; queued: true; outcome?: string; pushed?: number }
  | { ok: false; queued: true; outcome?: string; error: string }

/**
 * Has the background service push a project, and tells how that went when it is known soon. Undefined when the push is
 * to be made here.
 */
async function pushThroughService(root: string): Promise<PushedForUs | undefined> {
  const { identity, source } = signInIdentity(startEnvironment())
  // The service would keep the saves for a sign-in that never comes back.
  if (source === 'none') return undefined
  if (!(await pushQueued(root, { identity, source })).queued) return undefined
  for (const end = Date.now() + HEAR_MS; Date.now() < end; await wait(LOOK_MS)) {
    const { lastPush, unsentSince } = lastPushOf(root)
    const { outcome = 'nothing', pushed, state } = lastPush ?? {}
    // How it went is noted a moment after nothing is unsent any more.
    if (unsentSince === null && state !== 'queued')
      return { ok: true, queued: true, outcome, ...(pushed !== undefined && { pushed }) }
    // What keeps a push here, such as unsaved changes, waits for the person; only a silent cloud comes back by itself.
    if (state === 'refused' || (state === 'failed' && outcome === 'failed')) {
      return { ok: false, queued: true, outcome, error: lastPush?.error ?? 'the vault refused the push' }
    }
    // It is tried again for as long as it takes.
    if (state !== undefined && state !== 'queued') break
  }
  return { ok: true, queued: true }
}

/** Whether a push also brought what others had sent. */
function broughtOthers({ outcome }: { outcome?: string }): boolean {
  return outcome === 'merged' || outcome === 'fast-forwarded'
}

type Sent = { outcome: string; pushed?: number; accepted?: boolean; branches?: string[] }

function sentWords({ outcome, pushed, accepted, branches = [] }: Sent): string {
  if (outcome === 'nothing') return 'everything was sent before'
  const also = branches.length > 0 ? `${pushed ? ', and' : ''} what waited on ${firstFew(branches.map(shown))}` : ''
  const saves = `${pushed ? `sent ${count(pushed, 'save')}` : 'sent'}${also}`
  if (accepted) return `${saves}; the vault merges it with what others sent`
  return outcome === 'merged' ? `${saves}, merged with what others sent` : saves
}
