import { dirname } from 'node:path'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { firstFew } from '../../src/base/texts.ts'
import { isInFolder } from '../../src/install/path-key.ts'
import { dayOf } from '../../src/vault/cloud/no-cloud-words.ts'
import { shareLink } from '../../src/vault/cloud/share-links.ts'
import { deleteFromVault, uninstallLocal } from '../../src/vault/index.ts'
import { advise, adviseOn, answer, refuse, shown } from '../answer.ts'
import { agreed } from '../ask-person.ts'
import { type Asked, inProject } from '../project-named.ts'

type Options = { local?: true; yes?: true }

export function deleteProject(command: Command): void {
  command
    .argument('[project]')
    .option('--local', "this computer's copy instead; the cloud keeps its own")
    .option('-y, --yes', 'without being asked; with --local also when work would be lost')
    .addHelpText(
      'after',
      '\nExamples:\n  quarn delete plans            its cloud copy\n  quarn delete plans --local    the copy here, if the cloud holds all of it',
    )
    .action((project: string | undefined, { local, yes }: Options) =>
      inProject([project], asked => (local ? deleteHere(asked, yes) : deleteInCloud(asked, yes))),
    )
}

async function deleteHere({ root, project: { name, remoteGoneAt } }: Asked, yes?: true): Promise<void> {
  // The terminal stands there, too, and Windows deletes no folder in which somebody stands.
  if (process.platform === 'win32' && isInFolder(process.cwd(), root))
    return refuse(
      `leave the folder first: \`cd ${shellWord(dirname(root))}\`, then \`quarn delete ${shellWord(name)} --local\``,
    )
  const deleted = await uninstallLocal(root, yes)
  // The vault's words are for a window, too, which has a button for it.
  const said = deleted.ok ? deleted : { ...deleted, error: deleted.error.replace(/\bforce (to|if)\b/, 'say --yes $1') }
  answer(said, ({ cloudName, kept = [] }) => [
    kept.length > 0
      ? `${shown(root)} is deleted but for what was written there meanwhile: ${firstFew(kept.map(shown))}`
      : `${shown(root)} is deleted`,
    cloudName && !remoteGoneAt ? `\`quarn clone ${shareLink(cloudName)} --all\` brings it back` : undefined,
  ])
}

async function deleteInCloud(asked: Asked, yes?: true): Promise<void> {
  const { name, vaultAt, hostedUrl } = asked.project
  if (!vaultAt && !hostedUrl) return refuse(`${shown(name)} has no cloud copy`)
  if (!(await agreed(`this deletes the cloud copy of ${shown(name)} for everybody; yours here stays`, yes))) return
  const deleted = await deleteFromVault(asked.root)
  answer(deleted, done => {
    const until = 'restoreUntil' in done && done.restoreUntil
    const back = until ? ` (\`quarn restore ${shellWord(name)}\` brings it back until ${dayOf(until)})` : ''
    return `the cloud copy of ${shown(name)} is deleted${back}`
  })
  if ('code' in deleted && deleted.code === 'rung_too_low') advise(`  quarn delete ${shellWord(name)} --local`)
  adviseOn(deleted, asked)
}
