/*
 * Hands out short-lived addresses for single files of a save. signFile checks the account's
 * access, seals path, save and end time together with the project, and redirects to the result.
 * serveFile asks for no account: it rebuilds the sealed text from the address and serves the file
 * only if the seal holds and the time has not run out.
 */
import { madeFile } from '../archive/made-file.ts'
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, count, refuse } from '../http/answer.ts'
import { fileAnswer, savedFile } from '../http/file-answer.ts'
import { byAccount, open, type Route, savesFor } from '../http/routes.ts'
import type { Account } from '../state/accounts.ts'
import { type Project, projectById } from '../state/projects.ts'
import { seal, sealHolds } from '../state/seal.ts'
import { branchNamed, noSave } from './saves.ts'

/** A file of a save: the site signs an address for it, which then serves it to whoever holds it. */
export const signedFiles: Route[] = [
  byAccount('site', 'GET', '/api/p/:id/file', signFile),
  open('site', 'GET', '/signed/:id/:signature', serveFile),
]

const SIGNED_FOR_S = 300

function signFile(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = savesFor(cloud, account, ask.params.id)
  if (!found.ok) return found.answer
  const { saves } = found
  const branch = branchNamed(saves, ask.query.get('branch'))
  const number = count(ask.query.get('rev'), 0, 0, Number.MAX_SAFE_INTEGER)
  const save = branch && saves.saveByNumber(branch.id, number)
  if (!save) return noSave()
  // The end is in whole seconds: at 1,000,500 ms it becomes 1000 + 300 = 1300.
  const ends = Math.floor(now(cloud) / 1000) + SIGNED_FOR_S
  const path = ask.query.get('path') ?? ''
  const query = new URLSearchParams({ path, at: save.id, x: String(ends) })
  const signature = seal(cloud.state, 'file', sealedText(found.project, query)).toString('base64url')
  return { status: 302, headers: { location: `/signed/${found.project.id}/${signature}?${query}` } }
}

function serveFile(cloud: Cloud, ask: Ask): Answer {
  const { id = '', signature = '' } = ask.params
  const project = projectById(cloud.state, id)
  const [path, at, x] = ['path', 'at', 'x'].map(name => ask.query.get(name) ?? '') as [string, string, string]
  // The order path, at, x must match that in signFile, because the seal covers the query as one
  // string.
  const query = new URLSearchParams({ path, at, x })
  // For an unknown project the comparison is undefined === null, so it fails before sealedText
  // could need a project.
  const holds = project?.deletedAt === null && sealHolds(cloud.state, 'file', sealedText(project, query), signature)
  // An x of 1300 still holds at 1,300,000 ms and is refused one millisecond later.
  if (!holds || Number(x) * 1000 < now(cloud)) {
    return refuse(403, 'expired', 'this address has expired: ask for it again')
  }
  // A made file from the switches takes precedence over a saved one with the same path.
  const made = cloud.switches.madeFiles.find(file => file.path === path)
  const file = made ? madeFile(path, made.size) : savedFile(cloud.vault.create(id), at, path)
  return file ? fileAnswer(file, ask.headers.range) : refuse(404, 'not_found', 'not found')
}

/** An address no longer holds once the project's access has changed. */
function sealedText(project: Project, query: URLSearchParams): string {
  return `${project.id} ${project.scope} ${query}`
}
