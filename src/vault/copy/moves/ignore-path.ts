import { join, posix } from 'node:path'
import { entriesOf, statAt } from '../../../base/files-and-folders.ts'
import { type Refused, refused } from '../../../base/refused.ts'
import { fileSystemIgnoresCase } from '../../engine/vault-paths.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { ignoreRulesOf, setIgnoreRules } from '../../never-share/edit-never-share.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { addNeverShare } from '../../never-share/keep-never-share.ts'
import { walkFiles } from '../../never-share/local-walk.ts'
import { lockEssentials } from '../../never-share/lock-block.ts'
import { DOT_IGNORE } from '../../never-share/never-share-list.ts'
import { ignoreTest, rulesOfText } from '../../rules/never-share-rules.ts'
import { savedHashes } from '../files/file-hashes.ts'
import { setAsideWords } from '../files/set-aside.ts'
import { type SaveResult, saveCycle } from '../saves/asked-saves.ts'
import { unsettledWords } from '../standing/settled.ts'
import { getPaths } from '../view/get-paths.ts'

/** `left` are the files that were shared until now. */
type Ignored = SaveResult & { left?: string[] }

/** Takes a file or folder out of what the project shares, from a new save on. It stays on this disk. */
export async function ignorePath(root: string, path: string): Promise<Ignored | Refused> {
  const onDisk = statAt(join(root, path))
  if (!onDisk) return refused(`${path} is not here`)
  const isFolder = onDisk.isDirectory()
  // Other versions of it would be shared on, and settling would take the file from this disk.
  const unsettled = await unsettledWords(root, { paths: [path], mayBeOlder: true })
  if (unsettled) return refused(unsettled)
  // Others take the file away with the save that brings them the rule.
  const list = inViewTest(root)(DOT_IGNORE) ? undefined : await getPaths(root, [DOT_IGNORE])
  if (list?.ok === false) return refused(list.error)
  const rule = neverSharedTest(root)(path, isFolder) ? undefined : `/${path}${isFolder ? '/' : ''}`
  // As a line of the list it would end at the first line's end, and lose the blanks around it.
  if (rule && rulesOfText(rule)[0] !== rule) {
    return refused(`no rule can hold the blanks of "${path}": give it another name first`)
  }
  const other = rule && alsoRuledOut(root, path, rule)
  if (other) {
    return refused(
      `no rule tells ${path} from ${other}, which would be shared no more either: give one of them another name first`,
    )
  }
  const here = isFolder ? walkFiles(root, path, () => false) : [path]
  const saved = await savedHashes(root, undefined, here)
  if (!saved) return refused('what the last save holds could not be read')
  const left = here.filter(file => saved.has(file))
  // Without its rule the next save would share again what this one takes from everybody.
  const unwritten = rule && (await addRule(root, rule))
  if (unwritten) return refused(`${path} is shared as before, as ${DOT_IGNORE} could not be written: ${unwritten}`)
  const message = `${path} is shared no more`
  const done = await saveCycle(root, message, { only: [...left, DOT_IGNORE], leaving: left, yes: true })
  const aside = [list?.setAside && setAsideWords(list.setAside), done.aside].filter(Boolean).join('. ')
  return { ...done, ...(aside && { aside }), left }
}

/** What else the rule for a path keeps out: to rules, letters are the same in either case. */
function alsoRuledOut(root: string, path: string, rule: string): string | undefined {
  // There, another spelling is the same file.
  if (fileSystemIgnoresCase(root)) return undefined
  let found = [{ at: '', isFolder: true }]
  for (const part of path.matchAll(/[^/]+/g)) {
    const isOnTheWay = ignoreTest([`/${path.slice(0, part.index + part[0].length)}`])
    found = found
      .flatMap(({ at }) =>
        entriesOf(join(root, at)).map(entry => ({ at: posix.join(at, entry.name), isFolder: entry.isDirectory() })),
      )
      .filter(({ at }) => isOnTheWay(at, true))
  }
  const isRuledOut = ignoreTest([rule])
  return found.find(({ at, isFolder }) => at !== path && isRuledOut(at, isFolder))?.at
}

/** Answers why it could not. */
async function addRule(root: string, rule: string): Promise<string | undefined> {
  const { rules, exists } = await ignoreRulesOf(root)
  if (!exists) {
    const set = await setIgnoreRules(root, [...rules, rule])
    return set.ok ? undefined : set.error
  }
  try {
    addNeverShare(root, [rule])
    await lockEssentials(root)
    return undefined
  } catch (error) {
    return (error as Error).message
  }
}
