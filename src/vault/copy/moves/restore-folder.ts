import { holdingCopy } from '../../turns/holding-copy.ts'
import { pathKinds } from '../files/file-hashes.ts'
import { freePlaces, restoreSetAside, type SetAsideRun } from '../files/set-aside.ts'
import { savedHere } from '../files/unsaved-edits.ts'
import { syncNow } from './pull.ts'
import { notPulled, type PullResult } from './pull-result.ts'
import { restoreLastSaved } from './restore-last-saved.ts'

type FolderRestored = PullResult & {
  /** Where the unsaved edits went that were in it. */
  setAside?: SetAsideRun | undefined
}

/** Takes a folder as it was in a save; what was edited in it goes aside. Nothing is saved. */
export async function restoreFolder(root: string, folder: string, save: string): Promise<FolderRestored> {
  // All of it would go from here.
  const held = folder === '.' ? null : await pathKinds(root, [folder], save)
  if (held?.size === 0) return notPulled(`that save has no ${folder}`)
  const edited = await restoreLastSaved(root, [folder])
  if (!edited.ok) return notPulled(edited.error ?? 'nothing was restored')
  const setAside = 'setAside' in edited ? edited.setAside : undefined
  const restored = await syncNow(root, { revision: save, only: [folder] })
  if (!setAside) return restored
  // Files that are in both saves alike are as at that one now, too.
  const files = [...new Set([...(restored.taken ?? []), ...setAside.files])]
  if (restored.ok) return { ...restored, taken: files, setAside }
  const left = await holdingCopy(root, async () => ({ setAside: await putBack(root, setAside) }))
  return { ...restored, ...left }
}

async function putBack(root: string, run: SetAsideRun): Promise<SetAsideRun | undefined> {
  const free = await freePlaces(root, run.files, path => savedHere(root, path))
  return restoreSetAside(root, run, path => free.get(path))
}
