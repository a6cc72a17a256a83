/*
 * Lists, adds and removes links, which set another project's files into a folder of this one. The
 * links are one JSON list in the store, and `keepLinks` replaces it as a whole, so each change
 * starts from the list that `linksNow` gives. Adding writes the link down before filling its
 * folder and takes it back if that fails; removing empties the folder before the link leaves the
 * list. Both run in `inCopy` and use `changing` around the writes to the list, while listing only
 * reads.
 */
import { atomically, setFact } from '../../store/database.ts'
import { isOwnName } from '../../store/guarded-folders.ts'
import { isOwnPlace } from '../../store/own-places.ts'
import type { Link } from '../../store/saves.ts'
import type { Copy } from '../copy.ts'
import { emptyLink, fillLink, linkedSave, lockedLinks } from '../links.ts'
import { projectPath } from '../named-paths.ts'
import { Failure } from '../output/failure.ts'
import { linksNow, positionOf } from '../position.ts'
import type { Run } from '../run.ts'
import { withVault } from '../vault/vault.ts'
import { changing, inCopy, readCopy } from '../with-copy.ts'

/** A link whose project the person may not open. */
const LOCKED = 0x8000_0000

export async function link(run: Run): Promise<void> {
  const [what] = run.call.words
  if (what === 'list') await readCopy(run, copy => list(run, copy))
  else if (what === 'add') await inCopy(run, copy => add(run, copy))
  else if (what === 'remove') await inCopy(run, copy => remove(run, copy))
  else throw new Failure(`kelm has no verb "link ${what ?? ''}"`)
}

async function list(run: Run, copy: Copy): Promise<void> {
  const { out } = run
  const locked = await lockedLinks(run, copy)
  for (const { path, project, source, branch, pin } of linksNow(copy)) {
    const flags = locked.has(path) ? LOCKED : 0
    // A link without a pin follows its branch and has tracking 1 and an empty revision; a pinned
    // one has 0 and its pin.
    const tracking = pin === undefined ? 1 : 0
    const row = { link_path: path, link: project, source_path: source, branch, tracking, revision: pin ?? '', flags }
    if (out.json) out.record('linkListEntry', row)
    else out.line(`${path} -> ${project} ${source}`)
  }
}

async function add(run: Run, copy: Copy): Promise<void> {
  const [, folder = '', project = '', source = '/'] = run.call.words
  const path = linkFolder(copy, folder)
  if (!/^[0-9a-f]{32}$/i.test(project)) throw new Failure(`${project} is no id of a project`)
  // The id may be typed in capitals, so it is lowered before it is compared, and again for the
  // link itself.
  if (project.toLowerCase() === copy.repository) throw new Failure('a project cannot be linked into itself')
  const { branch, save } = positionOf(copy)
  // The newest one may have files there, which the link would take out of the project.
  if (save?.id !== branch.latest) throw new Failure('this copy is on an older save: sync first, then link')
  const pin = run.call.values.get('--pin')
  if (source.startsWith('-') || pin?.startsWith('-')) throw new Failure('a source or a pin cannot begin with -')
  // The branch is always `main`. An empty `--pin` leaves the field out, as if none was given.
  const link: Link = { path, project: project.toLowerCase(), source, branch: 'main', ...(pin ? { pin } : {}) }
  await withVault(run, copy, async vault => {
    // By its id, as the numbers of another project's saves say nothing here.
    if (pin) link.pin = (await linkedSave(copy, vault, link)) ?? pin
    // Kept for the way back. A link that already stands at this path is replaced in the new list,
    // and returns to the list if filling fails.
    const before = linksNow(copy)
    // The folder is this project's until the link stands, and its files would count as deleted.
    await changing(run, copy, () => keepLinks(copy, [...before.filter(one => one.path !== path), link]))
    try {
      // A refusal is thrown inside the `try`, so that it undoes the link just as any other failure
      // does.
      if (!(await fillLink(run, copy, vault, link, { stops: true })))
        throw new Failure('you are not authorized to open that project')
    } catch (error) {
      // The old list is put back before the folder is emptied, and the first error is thrown on
      // once both are done.
      await changing(run, copy, () => keepLinks(copy, before))
      await emptyLink(run, copy, path)
      throw error
    }
  })
  run.out.line(`Linked ${path}`)
}

async function remove(run: Run, copy: Copy): Promise<void> {
  const path = linkFolder(copy, run.call.words[1] ?? '')
  const links = linksNow(copy)
  // Compared as a whole path, so a folder above or below a link does not count.
  if (!links.some(one => one.path === path)) throw new Failure(`there is no link at ${path}`)
  // If emptying throws, the link is still in the list and the removal can be called again; taken
  // off the list first, it would be refused above.
  await emptyLink(run, copy, path)
  await changing(run, copy, () =>
    keepLinks(
      copy,
      links.filter(one => one.path !== path),
    ),
  )
  run.out.line(`Removed the link at ${path}`)
}

function linkFolder(copy: Copy, folder: string): string {
  const path = projectPath(copy, folder, false)
  // The empty path would make the whole project a link. The dash is looked for in the word as
  // typed, the other rules apply to the path made from it.
  if (path === '' || folder.startsWith('-') || isOwnPlace(path) || path.split('/').some(isOwnName))
    throw new Failure(`"${folder}" cannot be a link's folder`)
  return path
}

function keepLinks(copy: Copy, links: Link[]): void {
  // Overwrites the list, so links that the caller leaves out are gone.
  atomically(copy.store, () => setFact(copy.store, 'links', JSON.stringify(links)))
}
