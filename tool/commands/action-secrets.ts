import type { Command } from 'commander'
import { actionSecretSet, actionSecretUnset, actionSecrets as listSecrets } from '../../src/vault/index.ts'
import { answer, refuseCall, shown } from '../answer.ts'
import { hiddenText } from '../ask-person.ts'
import { atPlace, cutAtVerb } from '../project-named.ts'

export function actionSecrets(command: Command): void {
  command
    .usage('[project] [set <NAME>|unset <NAME>] [options]')
    .argument('[words...]')
    .option('--team <id>', "a team's, for the actions of all its projects")
    .addHelpText(
      'after',
      `
Actions get them as environment variables. "set" asks for the value, or reads it from the standard input; nothing
ever shows it again. Whoever may write to a project can have its actions read its secrets.

Examples:
  quarn action-secrets set API_TOKEN
  quarn action-secrets set DEPLOY_KEY < key.pem`,
    )
    .action((words: string[], { team }: { team?: string }) => {
      const { place, verb, rest } = cutAtVerb(words, ['set', 'unset'])
      if (rest.length > 1) return refuseCall('one secret at a time, and its value is never one of the words')
      const [name = ''] = rest
      return atPlace(place, team, async asked => {
        if (verb === 'set') {
          const value = name === '' ? '' : await hiddenText(`The value of ${shown(name)} (it is not shown): `)
          answer(await actionSecretSet(asked, name, value), () => `${name} is set`)
        } else if (verb === 'unset') answer(await actionSecretUnset(asked, name), () => `${name} is not set any more`)
        else answer(await listSecrets(asked), ({ secrets }) => secretLines(secrets))
      })
    })
}

/** The cloud's own records, whose fields this tool does not choose. */
function secretLines(secrets: unknown): string[] {
  const names = (Array.isArray(secrets) ? secrets : []).map((secret: unknown) =>
    shown(typeof secret === 'string' ? secret : String((secret as { name?: unknown } | null)?.name ?? '')),
  )
  return names.length > 0 ? names : ['no secrets: `quarn action-secrets set <NAME>` sets one']
}
