import { basename } from 'node:path'
import { shellWord } from '../src/base/shell-word.ts'
import type { ProjectRecord } from '../src/vault/projects/project-record.ts'
import { projectsNow } from '../src/vault/projects/projects-file.ts'
import { COMMANDS } from './command-list.ts'

/** What these take first is no project, or one that the sentence names already. */
const OF_NO_PROJECT = new Set('start init list clone auth hooks mcp agents service cache bundle forget'.split(' '))
const OF_PROJECT = COMMANDS.map(({ name }) => name)
  .filter(name => !OF_NO_PROJECT.has(name))
  // It takes the project after its own first word.
  .map(name => (name === 'runner' ? 'runner (?:start|stop|status|run)' : name))
const CALL = new RegExp(`\`quarn (${OF_PROJECT.join('|')})(?: ([^\`]*))?\``, 'g')

let about: { project: ProjectRecord; named: boolean } | undefined

/** From now on advice is about this project; `named` says that the current folder is none of its own. */
export function adviseAbout(project: ProjectRecord, named: boolean): void {
  about = { project, named }
}

/** The project that the command is about, once that is known. */
export const projectAsked = (): ProjectRecord | undefined => about?.project

/** Names the project in commands that leave it out: where they are typed, they would be done to another one, or to none. */
export function namingProject(text: string): string {
  if (!about) return text
  const { project, named } = about
  const word = wordFor(project)
  const filled = text.replaceAll('<project>', () => word)
  if (!named) return filled
  const known = projectsNow().projects.flatMap(({ name, path }) =>
    [name, path, basename(path)].map(one => shellWord(one)),
  )
  return filled.replace(CALL, (call, command: string, rest = '') =>
    known.some(one => rest === one || rest.startsWith(`${one} `))
      ? call
      : `\`quarn ${[command, word, rest].filter(Boolean).join(' ')}\``,
  )
}

/** Two projects of one name are told apart by their folders. */
function wordFor({ name, path }: ProjectRecord): string {
  const isOnly = projectsNow().projects.filter(other => other.name.toLowerCase() === name.toLowerCase()).length < 2
  return shellWord(isOnly ? name : path)
}
