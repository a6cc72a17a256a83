import type { Command } from 'commander'
import { projectPeople } from '../../src/vault/index.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { answer, refuse, shown } from '../answer.ts'
import { inProject } from '../project-named.ts'

/** The site can't tell a project that it never had from one that is closed to this person. */
export const NOT_HOSTED = 'only you can open a project that is not in the cloud: push it first (`quarn push`)'

export function people(command: Command): void {
  command
    .argument('[project]')
    .addHelpText(
      'after',
      `
Somebody gets in by a badge, which says what they may do in its team: owner, admin, editor, reader or visitor. Or by its
link, once that is public (\`quarn visibility\`).

Example:
  quarn people plans`,
    )
    .action((project: string | undefined) =>
      inProject([project], async ({ root }) => {
        if (!isPublished(root)) return refuse(NOT_HOSTED)
        const read = await projectPeople(root)
        answer(read, ({ people, publicLink }) => [
          ...people.map(personLine),
          publicLink ? 'and anyone who has its link may read it' : undefined,
        ])
      }),
    )
}

/**
 * The site's own record of a person, whose fields this tool does not choose. Everybody has a role; a badge, which
 * `quarn protect` takes, only who is on the team.
 */
function personLine(person: unknown): string {
  const { name, email, role, badge } = person as Record<string, unknown>
  return [name, email && `<${email}>`, role, badge && (role ? `(${badge})` : badge)]
    .filter(Boolean)
    .map(part => shown(String(part)))
    .join('  ')
}
