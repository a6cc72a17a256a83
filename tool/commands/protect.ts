import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { projectPeople, projectProtect } from '../../src/vault/index.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { advise, answer, refuse, refuseCall, shown } from '../answer.ts'
import { listOption } from '../option-values.ts'
import { inProject } from '../project-named.ts'
import { NOT_HOSTED } from './people.ts'

type Options = { people?: string[]; badges?: string[]; off?: true }

export function protect(command: Command): void {
  command
    .argument('[project]')
    .option('--people <a,b>', 'these people may push main', listOption)
    .option('--badges <a,b>', 'everybody with one of these badges may', listOption)
    .option('--off', 'everybody who may write may push main again')
    .addHelpText('after', '\nExample:\n  quarn protect plans --badges owner')
    .action((named: string | undefined, { people, badges, off }: Options) =>
      inProject([named], async ({ root, project }) => {
        if (off && (people || badges)) return refuseCall('people and badges, or off?')
        if (!isPublished(root)) return refuse(NOT_HOSTED)
        const change = people || badges ? await whoIsMeant(root, { people, badges }) : undefined
        if (typeof change === 'string') return refuse(change)
        const done = await projectProtect(root, off ? 'off' : change)
        answer(done, () => {
          if (!done.ok || !done.protected) return 'everybody who may write may push main'
          return `only these push main: ${[...(people ?? done.people), ...done.badges].map(one => shown(String(one))).join(', ')}`
        })
        if (change && done.ok && done.you === false) {
          advise(`you are not among them: \`quarn protect ${shellWord(project.name)} --off\` opens main again`)
        }
      }),
    )
}

type Named = { people?: string[] | undefined; badges?: string[] | undefined }

/** The people and badges as the cloud knows them. One that is not on the project would close main to everybody. */
async function whoIsMeant(root: string, { people = [], badges = [] }: Named): Promise<Required<Named> | string> {
  const read = await projectPeople(root)
  if (!read.ok) return read.error
  const known = read.people.map(person => person as Record<string, string | undefined>)
  const isSame = (a: string | undefined, b: string) => a?.toLowerCase() === b.toLowerCase()
  const meant: string[] = []
  for (const word of people) {
    const person = known.find(({ id, name, email }) => [id, name, email].some(one => isSame(one, word)))
    // The cloud does not tell everybody's address.
    const mayBe = word.includes('@') && known.some(({ email }) => !email)
    if (!person && !mayBe) return `${shown(word)} is not on this project: \`quarn people\` lists who is`
    meant.push(person?.email ?? person?.id ?? word)
  }
  const badge = badges.find(word => !known.some(person => isSame(person.badge, word)))
  if (badge) return `nobody on this project has the badge ${shown(badge)}: \`quarn people\` lists them`
  return { people: meant, badges }
}
