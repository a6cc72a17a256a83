import type { Command } from 'commander'
import { projectPeople, projectProtect } from '../../src/vault/index.ts'
import { answer, refuse, shown } from '../answer.ts'
import { listOption } from '../list-option.ts'
import { inProject } from '../project-named.ts'

export function people(command: Command): void {
  command
    .argument('[project]')
    .addHelpText('after', '\nExample:\n  quarn people plans')
    .action((project: string | undefined) =>
      inProject([project], async ({ root }) => {
        const read = await projectPeople(root)
        answer(read, ({ people, publicLink }) => [
          ...people.map(personLine),
          publicLink ? 'and anyone who has its link may read it' : undefined,
        ])
      }),
    )
}

/** The site's own record of a person, whose fields this tool does not choose. */
function personLine(person: unknown): string {
  const { name, email, role, badge } = person as Record<string, unknown>
  return [name, email && `<${email}>`, badge ?? role]
    .filter(Boolean)
    .map(part => shown(String(part)))
    .join('  ')
}

type ProtectOptions = { people?: string[]; badges?: string[]; off?: true }

export function protect(command: Command): void {
  command
    .argument('[project]')
    .option('--people <a,b>', 'these people may push main', listOption)
    .option('--badges <a,b>', 'everybody with one of these badges may', listOption)
    .option('--off', 'everybody who may write may push main again')
    .addHelpText('after', '\nExample:\n  quarn protect plans --badges owner,admin')
    .action((project: string | undefined, { people, badges, off }: ProtectOptions) =>
      inProject([project], async ({ root }) => {
        if (off && (people || badges)) return refuse('people and badges, or off?')
        const change = people || badges ? { people, badges } : undefined
        answer(await projectProtect(root, off ? 'off' : change), done => {
          if (!done.protected) return 'everybody who may write may push main'
          return `only these push main: ${[...done.people, ...done.badges].map(one => shown(String(one))).join(', ')}`
        })
      }),
    )
}
