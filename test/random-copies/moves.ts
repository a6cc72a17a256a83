/*
 * Random steps that move a copy between saves and branches, change its view or take something out
 * of the history. Each one calls the real operations of the vault and answers their results, often
 * with the branch, save or file it drew, so that the trail of a failed run can be followed. Some
 * also keep the books of the shared world: which saves went with a branch, which were sent
 * elsewhere, which lines were erased. The search for lost lines relies on these notes. The drawing
 * helpers at the end also serve the commands that run as processes of their own.
 */
import { refusedBy } from '../../src/base/refused.ts'
import { readSuperposed } from '../../src/vault/copy/clashes/beside/superposition-record.ts'
import { deleteBranch } from '../../src/vault/copy/moves/branch-delete.ts'
import { mergeBranch } from '../../src/vault/copy/moves/branch-merge.ts'
import { switchBranch } from '../../src/vault/copy/moves/branch-switch.ts'
import { obliterateFile } from '../../src/vault/copy/moves/obliterate.ts'
import { syncNow } from '../../src/vault/copy/moves/pull.ts'
import { pushTo } from '../../src/vault/copy/moves/push-to-branch.ts'
import { restoreAsSave } from '../../src/vault/copy/moves/restore-as-save.ts'
import { restoreFile } from '../../src/vault/copy/moves/restore-file.ts'
import { restoreVersion } from '../../src/vault/copy/moves/restore-save.ts'
import { saveNow } from '../../src/vault/copy/saves/asked-saves.ts'
import { catchUp } from '../../src/vault/copy/saves/catch-up.ts'
import { pruneOutOfView } from '../../src/vault/copy/view/prune-out-of-view.ts'
import { sparseSet } from '../../src/vault/copy/view/sparse-set.ts'
import { branchesOf, createBranch } from '../../src/vault/history/branches.ts'
import { readPositionNow } from '../../src/vault/history/position.ts'
import { removeProjectLink } from '../../src/vault/projects/project-links.ts'
import { createSubproject } from '../../src/vault/publishing/subproject.ts'
import type { SharedCopy } from '../support/shared-project.ts'
import { branchTips, type Deed, filesHere, linesIn, pick, readingOnce, savesBehind, type World } from './world.ts'

/**
 * Giving and taking a folder draw from the same two names, so that a folder given in one step can
 * be taken back in a later one.
 */
const FOLDERS = ['notes', 'moved']

/** What moves a copy in its history, or changes what it takes in. */
export const MOVES = {
  // The number goes up before anything is awaited and is shared with `sendToBranch`, so no name is
  // made twice, even if the creation is refused: after `branch-2` comes `branch-3`.
  async newBranch(world, { root }) {
    const branch = `branch-${++world.branches}`
    return [await createBranch(root, branch), await switchBranch(root, branch)]
  },
  async switchBranch(world, copy) {
    const branch = await anyBranch(world, copy)
    return [branch, await switchBranch(copy.root, branch)]
  },
  home: (_, { root }) => switchBranch(root, 'main'),
  async mergeBranch(world, copy) {
    const branch = await anyBranch(world, copy)
    return [branch, await mergeBranch(copy.root, branch)]
  },
  async deleteBranch(world, copy) {
    const branch = await anyBranch(world, copy)
    if (branch === 'main') return undefined
    // This has to be read before the deletion, while the branch still has its tips. Saves that
    // other branches hold too may be among them, which does no harm: `readEverySave` asks
    // `dropped` only about a save that no branch holds.
    const held = await savesBehind(copy.root, (await branchTips(copy.root)).get(branch) ?? [])
    const deleted = await deleteBranch(copy.root, branch)
    // The vault may have deleted it although the copy could not.
    if (deleted.ok || 'vault' in deleted) for (const save of held) world.dropped.add(save)
    return [branch, deleted]
  },
  async sendToBranch(world, copy) {
    // In about three of ten cases the name is a new one, so that a push also meets a branch that
    // doesn't exist yet.
    const branch = world.random() < 0.3 ? `branch-${++world.branches}` : await anyBranch(world, copy)
    const sent = await pushTo(copy.root, branch, { revert: world.random() < 0.5 })
    // `lostLine` looks through these saves when no file in the folder holds a line any more, so
    // each file is noted with the save it went into.
    if (sent.ok && sent.signature) for (const path of sent.files) world.sent.push({ save: sent.signature, path })
    return [branch, sent]
  },
  async goBack(world, copy) {
    const save = await anySave(world, copy)
    return [save, await restoreVersion(copy.root, save)]
  },
  async restoreSave(world, copy) {
    const save = await anySave(world, copy)
    return [save, await restoreAsSave(copy.root, save)]
  },
  async restoreFile(world, copy) {
    const [save, file] = [await anySave(world, copy), anyFile(world, copy)]
    return [save, file, await restoreFile(copy.root, file, save, { savesFirst: world.random() < 0.7 })]
  },
  async takeFile(world, copy) {
    const [revision, file] = [await anySave(world, copy), anyFile(world, copy)]
    return [revision, file, await syncNow(copy.root, { revision, only: [file] })]
  },
  async takeSave(world, copy) {
    const revision = await anySave(world, copy)
    return [revision, await syncNow(copy.root, { revision, changed: true })]
  },
  async pullTo(world, copy) {
    const revision = await anySave(world, copy)
    return [revision, await syncNow(copy.root, { revision })]
  },
  catchUp: (_, { root }) => catchUp(root),
  takeBack: (_, { root }) => saveNow(root, 'as it is here', { takesBack: true, yes: true }),
  narrow(world, copy) {
    // The second entry may be a folder around the first one, or the same file again, so the set
    // can overlap or repeat itself.
    const set = [anyFile(world, copy), pick(world, ['notes', 'moved', anyFile(world, copy)])]
    return sparseSet(copy.root, { mode: pick(world, ['keep', 'exclude'] as const), set })
  },
  widen: (_, { root }) => sparseSet(root, { mode: 'whole' }),
  /** A folder becomes a project of its own, which fills it from then on. */
  async giveFolder(world, { root }) {
    const made = await createSubproject(root, pick(world, FOLDERS))
    // Otherwise the others are not let into the new project, and `stateOf` has to leave out the
    // paths it fills.
    if (made.ok && world.random() < 0.7) world.around.share(made.project)
    return made
  },
  takeFolder: (world, { root }) => removeProjectLink(root, pick(world, FOLDERS)),
  /** A file leaves every save. What only its saves held is gone, as asked; others may be writing in it. */
  async erase(world, copy) {
    const file = anyFile(world, copy)
    // Who lacks others' saves is told to get them first.
    const synced = world.random() < 0.7 ? await syncNow(copy.root) : undefined
    // Read after the sync, which may change the file, and before the erasing, which may take it
    // away.
    const lines = linesIn(copy.read(file) ?? '')
    // Without the cloud it throws.
    const erased = await obliterateFile(copy.root, [file]).catch(refusedBy)
    // A refusal ends the step with the books untouched, but one that carries `cloud` goes on, and
    // the lines are checked as after a success.
    if (!erased.ok && !('cloud' in erased)) return [file, erased, synced]
    // This copy's unsaved lines that stood in the file went with it and are no longer looked for.
    // If the file still has text, they stay in the books.
    for (const one of world.written.values())
      if (one.by === copy && !one.saved && lines.includes(one.line) && !copy.read(file)) world.written.delete(one.line)
    // It remembers what it has read, so it has to be made after the erasing: an older one could
    // still answer with the erased text.
    const texts = readingOnce(copy)
    for (const one of world.written.values())
      if (one.saved && !(await texts(one.saved.path, one.saved.save)).includes(one.line)) one.isErased = true
    return [file, erased, synced]
  },
  prune: (_, { root }) => pruneOutOfView(root, true),
} satisfies Record<string, Deed>

export async function anyBranch(world: World, { root }: SharedCopy): Promise<string> {
  const { branches } = await branchesOf(root, true)
  // With `main` added by hand there is something to draw even when the list is empty.
  return pick(world, ['main', ...branches.map(({ name }) => name)])
}

export async function anySave(world: World, { root }: SharedCopy): Promise<string> {
  const here = await readPositionNow(root)
  // The walk starts at the position's tip, not at its revision, and only the first twelve saves it
  // yields are drawn from.
  return pick(world, [...(await savesBehind(root, [here?.tip]))].slice(0, 12))
}

export function anyFile(world: World, copy: SharedCopy): string {
  // `a.txt` can be drawn even when this copy doesn't have it, so the operations also meet a
  // missing file.
  return pick(world, ['a.txt', ...filesHere(copy).keys()])
}

/** A file that is kept in several versions. */
export function anyClash(world: World, copy: SharedCopy): string | undefined {
  const open = Object.keys(readSuperposed(copy.root).paths)
  return open.length > 0 ? pick(world, open) : undefined
}
