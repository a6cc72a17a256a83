import { mkdirSync } from 'node:fs'
import { isId } from '../../base/ids.ts'
import { readFields } from '../../base/json-file.ts'
import { refused } from '../../base/refused.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { realPlace } from '../../install/path-key.ts'
import { fetchShares, type Shares } from '../cloud/cloud-projects.ts'
import { currentShareCredential } from '../cloud/credential.ts'
import { deletedLinkWords, TAKEN_DOWN_CODE } from '../cloud/no-cloud-words.ts'
import { foreignAddressRefusal, keptOrigins } from '../cloud/origins.ts'
import { type HostedAddress, resolveAndMint, resolveHostedAddress } from '../cloud/resolve-address.ts'
import { parseShareUrl, webLinkRefusal, withoutQuery } from '../cloud/share-links.ts'
import { vaultHoldsAddress } from '../cloud/vault-requests.ts'
import { linkIdsPath, vaultDir } from '../engine/vault-paths.ts'
import { removeProject } from '../folders/remove-project.ts'
import { deleteFolder } from '../folders/whole-folders.ts'
import { folderNameFor, receiveParentFor } from '../projects/new-project-folder.ts'
import { type Cloned, type CloneOptions, cloneFromVault } from './clone-by-link.ts'

const VAULT_LINK = /^(vellorans?):\/\/([^/]+)\/([\w.-]+)\/?$/i

type Refused = Cloned & { ok: false }

/** Receives the project behind a link into a folder; none named means the folder for received projects. */
export function addFromLink(given: string, parent = '', options: CloneOptions = {}): Promise<Cloned> {
  const link = given.trim()
  const into = parent.trim() === '' ? receiveParentFor() : realPlace(parent)
  return /^https?:\/\//i.test(link) ? addFromWeb(link, into, options) : addFromVault(link, into, options)
}

async function addFromWeb(link: string, parent: string, options: CloneOptions): Promise<Cloned> {
  const refusal = webLinkRefusal(link)
  if (refusal) return refused(refusal)
  const address = parseShareUrl(link)?.slug
  if (!address) return refused('that does not look like a share link')
  const cloneAs = async (repository: string) => {
    const base = keptOrigins().vault
    return cloneFromVault(`${base}/${repository}`, parent, await forLink(options, address, repository))
  }
  // A link met before starts at once; that it still names the same project is asked meanwhile.
  const remembered = currentShareCredential() === '' ? null : rememberedLink(address)
  const early = remembered ? cloneAs(remembered) : undefined
  const isSame = remembered !== null && (await vaultHoldsAddress(remembered, address))
  if (early && isSame) {
    const clone = await early
    if (clone.ok) return { ...clone, lane: 'clone' }
  }
  const found = await resolveAndMint(address)
  if (found.ok) rememberLink(address, found.repository)
  if (early && !isSame) {
    const clone = await early
    if (found.ok && found.repository === remembered) return behindLink(clone)
    if (clone.ok) await dropCopy(clone.path)
  }
  if (!found.ok) return notFound(found)
  if (currentShareCredential() === '') {
    const plain = withoutQuery(link)
    const error = `sign in to clone a project (\`quarn auth login\`); \`quarn archive --remote ${plain} -o <file>\` takes its files without an account`
    return refused(error)
  }
  return behindLink(await cloneAs(found.repository))
}

async function forLink(options: CloneOptions, address: string, repository: string): Promise<CloneOptions> {
  const folderName = options.folderName?.trim() || folderNameFor(address, await nameOf(repository))
  return { ...options, folderName, address, repository }
}

/** What people call a project that this account can open. */
async function nameOf(repository: string): Promise<string | undefined> {
  const credential = currentShareCredential()
  if (credential === '') return undefined
  const { projects = [], received = [] }: Shares = await fetchShares(credential).catch(() => ({}))
  return [...projects, ...received].find(({ repositoryId }) => repositoryId === repository)?.displayName
}

function behindLink(clone: Cloned): Cloned {
  if (clone.ok) return { ...clone, lane: 'clone' }
  return { ...clone, error: `could not clone the project behind that link: ${clone.error}` }
}

/** A copy of a project that the link no longer names. */
async function dropCopy(folder: string): Promise<void> {
  await removeProject(folder)
  try {
    await deleteFolder(folder)
  } catch (error) {
    const why = (error as Error).message
    console.warn(`[clone] ${folder}: the copy of the project this link used to name was not removed: ${why}`)
  }
}

async function addFromVault(link: string, parent: string, options: CloneOptions): Promise<Cloned> {
  const plain = link.split('?', 1)[0] ?? ''
  const [, scheme, host, segment] = VAULT_LINK.exec(plain) ?? []
  if (!scheme || !host || !segment) return refused('that does not look like a share link')
  const refusal = foreignAddressRefusal(`${scheme}://${host}/`, 'vault')
  if (refusal) return refused(`that link cannot be opened: ${refusal}`)
  let repository = segment
  let address = plain
  if (!isId(segment)) {
    const found = await resolveHostedAddress(segment)
    if (!found.ok) return notFound(found)
    repository = found.repository
    address = `${scheme}://${host}/${repository}`
  }
  const clone = await cloneFromVault(address, parent, await forLink(options, segment, repository))
  return clone.ok ? { ...clone, lane: 'clone' } : clone
}

function notFound({ code, error, restoreUntil }: HostedAddress & { ok: false }): Refused {
  if (code === 'deleted') return refused(deletedLinkWords(restoreUntil))
  if (code === 'taken_down') return { ...refused(error), code: TAKEN_DOWN_CODE }
  return refused(code === 'offline' ? `could not ask the vault what that link points at: ${error}` : error)
}

const KEPT = 500

/** Remembers which project a share address stands for, so that it can be cloned again without asking. */
export function rememberLink(address: string, id: string): void {
  const ids = new Map(Object.entries(readIds()))
  const key = address.toLowerCase()
  if (ids.get(key) === id) return
  ids.set(key, id)
  try {
    mkdirSync(vaultDir(), { recursive: true })
    replaceFile(linkIdsPath(), JSON.stringify(Object.fromEntries([...ids].slice(-KEPT))))
  } catch {}
}

/** The project that a share address was last found to stand for, or null. */
export function rememberedLink(address: string): string | null {
  const id = readIds()[address.toLowerCase()]
  return isId(id) ? id : null
}

function readIds(): Record<string, unknown> {
  return readFields(linkIdsPath())
}
