/*
 * Turns a set of files into a project that is committed, pushed and recorded as hosted, by calling
 * the vault's modules and an engine in sequence. The local repository comes first, since the id it
 * prints is given to the cloud repository and to the request for the push token. One minted
 * address ties together the repository's place, the intent sent to the account API and the share
 * link. Hosted details are recorded last, so a step that fails its expectation leaves none behind.
 */
import { writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect } from 'vitest'
import { accountApi } from '../../src/vault/cloud/account-api.ts'
import { shareLink } from '../../src/vault/cloud/share-links.ts'
import { registerProject } from '../../src/vault/folders/add-folder.ts'
import { DOT_IGNORE } from '../../src/vault/never-share/never-share-list.ts'
import { suggestIgnorePreset } from '../../src/vault/never-share/suggest-preset.ts'
import { mintSlug, recordAddress } from '../../src/vault/projects/cloud-address.ts'
import { changeProject, loadProjects } from '../../src/vault/projects/projects-file.ts'
import { runtimeOf } from '../../src/vault/turns/runtime.ts'
import type { TestCloud } from './cloud.ts'
import { engineCopy, vaultToken } from './engine.ts'
import { folderWith } from './folder-with.ts'
import { become, type Person } from './person.ts'

export type HostedProject = { folder: string; id: string; url: string }

/**
 * A project of this person's as its first publish leaves it: saved, in the cloud, and on their list. One engine process
 * makes it, which spares a test that is about something else the many that a publish starts.
 */
export async function hostedProject(
  cloud: TestCloud,
  person: Person,
  name: string,
  files: Record<string, string>,
  intent: { team?: string; publicLink?: boolean } = {},
): Promise<HostedProject> {
  become(person)
  const folder = folderWith(name, files)
  // Written before staging, and only where the caller's files bring no ignore file of their own.
  if (!(DOT_IGNORE in files)) {
    writeFileSync(join(folder, DOT_IGNORE), `${(await suggestIgnorePreset(folder)).patterns.join('\n')}\n`)
  }
  registerProject(folder, basename(folder))
  const address = mintSlug(folder)
  const place = `${cloud.env.VELLORAN_VAULT_URL}/${address}`
  const credential = person.env.VELLORAN_TOKEN ?? ''
  const copy = engineCopy(folder)
  const done = async (run: Promise<{ status: number | null; out: string }>) => {
    const { status, out } = await run
    expect(status, out).toBe(0)
    return out
  }
  const made = await done(copy.run('repository', 'create', place))
  // The id must be 32 word characters that end their line; other output gives an empty string.
  const id = /^Repository (\w{32})$/m.exec(made)?.[1] ?? ''
  await done(copy.run('stage', '.', '--scan'))
  await done(copy.run('--identity', person.env.VELLORAN_SAVE_AS ?? '', 'commit', 'initial version'))
  const placed = await accountApi('/api/projects/intent', { method: 'POST', body: { name: address, ...intent } })
  expect(placed).toMatchObject({ ok: true })
  await done(engineCopy().online(await vaultToken(cloud, credential), 'repository', 'create', place, '--id', id))
  // The push takes a token asked for with this repository's id, unlike the creation above.
  await done(copy.online(await vaultToken(cloud, credential, id), 'push'))
  await accountApi('/api/vault/rename', { method: 'POST', body: { repository: id, name } })

  const url = shareLink(address)
  const now = Date.now()
  recordAddress(loadProjects(), id, address)
  // One moment serves all three times, so none is later than another.
  changeProject(folder, record => {
    const { region } = placed as { region: string }
    Object.assign(record, { repoId: id, region, vaultAt: now, hostedUrl: url, hostedAt: now, sharedAt: now })
  })
  // Matches the single commit made above.
  runtimeOf(folder).versionCount = 1
  return { folder, id, url }
}
