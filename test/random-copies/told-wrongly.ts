import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { vaultGet } from '../../src/vault/cloud/vault-requests.ts'
import { readSuperposed } from '../../src/vault/copy/clashes/beside/superposition-record.ts'
import type { SaveResult } from '../../src/vault/copy/saves/asked-saves.ts'
import type { PushOutcome } from '../../src/vault/copy/transfer/push-failure.ts'
import { repoIdAt } from '../../src/vault/engine/vault-paths.ts'
import { readPositionNow } from '../../src/vault/history/position.ts'
import { projectStatus } from '../../src/vault/read-verbs.ts'
import { savesBehind } from './world.ts'

/** Where something of the person's was set aside that nobody told them of. A command that was killed tells nothing. */
export function asideUntold(root: string, before: ReadonlySet<string>, said: unknown): string | undefined {
  const told = JSON.stringify(said) ?? ''
  return told.includes('"killed"') ? undefined : asideRuns(root).find(run => !before.has(run) && !told.includes(run))
}

export function asideRuns(root: string): string[] {
  const folder = join(root, '.quarn', 'velloran-set-aside')
  return existsSync(folder) ? readdirSync(folder) : []
}

/** What a save or a push told as done although it is not. */
export async function toldWrongly(root: string, deed: string, said: unknown): Promise<string | undefined> {
  if (deed === 'save') return unsavedAfter(root, said as SaveResult)
  if (deed === 'push') return unsentAfter(root, said as PushOutcome)
  return undefined
}

async function unsavedAfter(root: string, save: SaveResult): Promise<string | undefined> {
  // A staging list says what a save takes.
  if (!save.ok || save.staged !== undefined) return undefined
  const status = await projectStatus(root)
  if (!status.ok) return `a save, and then: ${status.error}`
  // Which version of an open clash lies at its path is no change to save.
  const told = [...(save.heldOut ?? []), ...(save.unheld ?? [])].map(({ path }) => path)
  const known = new Set([...told, ...Object.keys(readSuperposed(root).paths)].map(path => path.toLowerCase()))
  // Those with a "~" lie beside it until it is settled.
  const left = status.files.filter(({ rel }) => !rel.includes('~') && !known.has(rel.toLowerCase()))
  return left.length > 0 ? `a save of everything without ${left.map(({ rel }) => rel).join(', ')}` : undefined
}

async function unsentAfter(root: string, push: PushOutcome): Promise<string | undefined> {
  if (!push.ok || push.accepted) return undefined
  const here = await readPositionNow(root)
  const { text } = await vaultGet(repoIdAt(root)!, 'branches')
  const branches = JSON.parse(text).branches as { name: string; latest: string }[]
  const sent = await savesBehind(root, [branches.find(({ name }) => name === here?.branchName)?.latest])
  return sent.has(here!.tip) ? undefined : `a push of ${here?.tip}, which the vault lacks`
}
