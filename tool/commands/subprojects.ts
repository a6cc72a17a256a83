/*
 * Shows and changes the links by which a folder of one project is filled from another project.
 * cutAtVerb splits the typed words into a project, a verb and the rest; a verb picks its function
 * from ACTIONS, and without one the existing links are listed, with names looked up by id. The
 * functions turn down what they can already tell is wrong, then call the vault, pass its result to
 * answer and add advice that depends on how it went. tellOfFilled shares ownFilesWords with add,
 * so files that no save takes are described alike in both places.
 */
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { firstFew } from '../../src/base/texts.ts'
import { parseShareUrl, webLinkRefusal } from '../../src/vault/cloud/share-links.ts'
import { tokenPayload, vaultJwt } from '../../src/vault/cloud/vault-tokens.ts'
import { pathKinds } from '../../src/vault/copy/files/file-hashes.ts'
import { repoIdAt } from '../../src/vault/engine/vault-paths.ts'
import {
  addProjectLink,
  createSubproject,
  getProjectsState,
  projectLinks,
  projectPeople,
  removeProjectLink,
} from '../../src/vault/index.ts'
import { linkedHere, type ProjectLink } from '../../src/vault/projects/project-links.ts'
import { projectsNow } from '../../src/vault/projects/projects-file.ts'
import { projectStatus } from '../../src/vault/read-verbs.ts'
import { takeToldNext } from '../../src/vault/turns/left-behind.ts'
import { advise, answer, projectShown, refuse, refuseCall, shown } from '../answer.ts'
import { stillUnsharedWords } from '../left-out-words.ts'
import { type Asked, cutAtVerb, inProject, projectPaths } from '../project-named.ts'

type Options = { source?: string; pin?: string; yes?: true }
/**
 * The target is the second word after the verb, undefined when none was typed. Only add reads it.
 */
type Work = (asked: Asked, folder: string, target: string | undefined, options: Options) => Promise<void>

/**
 * The keys are also the verbs that cutAtVerb is given to look for, so a new entry is recognised
 * without further parsing. The word limit below still allows a second word for add alone.
 */
const ACTIONS: Record<string, Work> = {
  async add({ root, project }, folder, target, { source, pin }) {
    if (!target) return refuseCall('which project fills it? Give its link or id')
    // This has to come before the link is parsed: a refused link ends here and never reaches
    // addProjectLink.
    const refusal = webLinkRefusal(target)
    if (refusal) return refuse(refusal)
    // The target may be a link or a bare id. When no slug can be parsed out of it, the word itself
    // is passed on as the address.
    const address = parseShareUrl(target)?.slug ?? target
    // One leading # is dropped from the pin, so "#12" and "12" both arrive as "12".
    const added = await addProjectLink(root, folder, address, source, pin?.replace(/^#/, ''))
    answer(added, () => `${shown(folder)} holds that project now${saveWords(project.name)}`)
    if (added.ok) advise(await ownFilesWords(root, folder))
    else if (added.code === 'files_in_the_way')
      advise(`  files in ${shown(folder)} differ from those of that project: move them out of it first`)
  },
  async make({ root, project }, folder, _, { yes }) {
    // Two checks stand before the change. Being a guest oneself ends it in any case, while --yes
    // skips only the second one, about other guests losing the folder.
    const guests = await guestsOf(root)
    if (guests.some(({ isMe }) => isMe))
      return refuse(`${shown(folder)} would belong to the team of ${shown(project.name)}, and you are not on it`)
    // The path lookup runs only if there are guests and --yes is missing. Just a value of true for
    // the folder brings up the question; a null result or a folder absent from the map lets the
    // work go on.
    const isShared = !yes && guests.length > 0 && (await pathKinds(root, [folder]))?.get(folder) === true
    if (isShared)
      return refuse(
        `${firstFew(guests.map(({ name }) => name))}, with whom this project is shared, would lose ${shown(folder)} with your next push: --yes makes it all the same, and you share the new project with them, too`,
      )
    const made = await createSubproject(root, folder)
    answer(made, ({ name }) => `${shown(folder)} is the project ${shown(name)} now, linked in its place`)
    if (made.ok && made.closedTo)
      advise(
        `  not open to ${firstFew(made.closedTo.map(shown))}: share it with them, too, or their copies go without the folder`,
      )
  },
  async remove({ root, project }, folder) {
    const removed = await removeProjectLink(root, folder)
    answer(removed, () => `${shown(folder)} holds no other project any more${saveWords(project.name)}`)
    if (removed.ok) advise(await stillUnsharedWords(root, project.name))
  },
}

/** Whoever is on a project, but not on its team, which the new one belongs to. */
async function guestsOf(root: string): Promise<{ name: string; isMe: boolean }[]> {
  // Both requests run side by side. A failed token request becomes null instead of failing the
  // whole check, since the list of people is useful without it.
  const [read, token] = await Promise.all([projectPeople(root), vaultJwt(repoIdAt(root)).catch(() => null)])
  const people = read.people as { id?: unknown; name?: unknown; email?: unknown; badge?: unknown }[]
  const { sub: me } = tokenPayload(token ?? '')
  // A person without a badge counts as a guest. The test for an undefined id matters: without it,
  // somebody with no id would equal a missing sub in the token and be taken for the user.
  return people
    .filter(({ badge }) => !badge)
    .map(({ id, name, email }) => ({ name: shown(String(name ?? email)), isMe: id !== undefined && id === me }))
}

/** Links travel with saves, and no status counts them as changed. */
function saveWords(name: string): string {
  return `: \`quarn commit ${shellWord(name)}\` saves it so`
}

export function subprojects(command: Command): void {
  command
    .usage('[project] [add <folder> <link or id>|make <folder>|remove <folder>] [options]')
    .argument('[words...]')
    .option('--source <folder>', 'with add: only this folder of the other project')
    .option('--pin <save>', 'with add: always this save of it')
    .option('-y, --yes', 'with make: also where somebody loses the folder')
    .addHelpText(
      'after',
      '\nExample:\n  quarn subprojects add parts/pump <link> --source drawings    its link, as `quarn visibility` tells it',
    )
    .action((words: string[], options: Options) => {
      // Without a verb the default matches no key of ACTIONS, which leads to the listing below.
      const { place, verb = '', rest } = cutAtVerb(words, Object.keys(ACTIONS))
      return inProject(place, async asked => {
        const work = ACTIONS[verb]
        if (!work) {
          const listed = await projectLinks(asked.root)
          // Names are looked up only for a listing that succeeded; a failed one gets an empty map,
          // and answer reports the failure.
          const names = listed.ok ? await namesOf(listed.links) : new Map<string, string>()
          return answer(listed, ({ links }) =>
            links.length > 0 ? links.map(link => line(link, names)) : 'no folder of it is filled from another project',
          )
        }
        // The folder plus the target make two words for add, one for the other verbs. An unquoted
        // "add my parts <link>" gives three and is stopped before "parts" could be read as the
        // target.
        if (rest.length > (verb === 'add' ? 2 : 1))
          return refuseCall('one folder at a time; blanks in a name need quotes')
        // Only the first word is resolved as a path; rest[1] stays as typed, because it is a link
        // or an id. A dot would mean the project itself, which cannot be such a folder.
        const [folder] = projectPaths(asked, rest.slice(0, 1))
        if (!folder || folder === '.') refuseCall('which folder?')
        else await work(asked, folder, rest[1], options)
      })
    })
}

/** The names of the projects that fill folders, by their ids. The cloud is asked for those without a copy here. */
async function namesOf(links: readonly ProjectLink[]): Promise<Map<string, string>> {
  const names = new Map(projectsNow().projects.map(({ path, name }) => [repoIdAt(path) ?? '', name]))
  // Spares the cloud query when each linked project has a copy here, and also when there are no
  // links.
  if (links.every(({ project }) => names.has(project))) return names
  const { cloudOnly } = await getProjectsState({ cloud: 'cached' })
  // Ids that are still unknown after this stay out of the map, and line shows the bare id for
  // them.
  for (const { id, name } of cloudOnly ?? []) names.set(id, name)
  return names
}

/**
 * A source of "/" stands for the whole project and is left out. A path parts/pump with source
 * drawings and a 40-character pin reads as the folder, "from", the name, drawings, and "at" with
 * the first 12 characters of the pin.
 */
function line({ path, project, source, pin, locked }: ProjectLink, names: ReadonlyMap<string, string>): string {
  const known = names.get(project)
  const name = known === undefined ? project : projectShown(known)
  const from = source === '/' ? name : `${name} ${shown(source)}`
  return `${shown(path)}  from ${from}${pin ? ` at ${pin.slice(0, 12)}` : ''}${locked ? '  (no access: nothing new comes)' : ''}`
}

/** Others may have had another project fill a folder in which this person has files. */
export async function tellOfFilled(root: string): Promise<void> {
  advise(takeToldNext(root))
  // The status is read only if at least one folder is linked, so a project without links is spared
  // that work.
  if ((await linkedHere(root)).length > 0) advise(await ownFilesWords(root))
}

/** Names the files that lay in such a folder before: saves of this project pass them by, and the other one has none. */
async function ownFilesWords(root: string, folder?: string): Promise<string | undefined> {
  const status = await projectStatus(root)
  // The slash is part of the comparison: folder "parts" matches "parts/a.txt" but not
  // "parts-old/a.txt". Without a folder, files under any link count.
  const isMeant = (path: string) => folder === undefined || path.startsWith(`${folder}/`)
  // A failed status gives an empty list and so no message, just as if there were no such files.
  const own = status.ok ? status.unsavable.filter(({ path, why }) => why === 'filled' && isMeant(path)) : []
  if (own.length === 0) return undefined
  const named = firstFew(own.map(({ path }) => shown(path)))
  return `in no save, as another project fills their folder: ${named}`
}
