import { shellWord } from '../../src/base/shell-word.ts'
import { projectsNow } from '../../src/vault/projects/projects-file.ts'
import { takeVerdicts, type UntoldVerdict } from '../../src/vault/projects/push-verdicts.ts'
import { advise, shown } from './answer.ts'

/** Tells once what became of pushes that the vault took to merge later. Beside the answer, which scripts read. */
export function tellVerdicts(): void {
  if (!projectsNow().projects.some(({ lastVerdict }) => lastVerdict && !lastVerdict.cliTold)) return
  advise(takeVerdicts().map(verdictWords))
}

function verdictWords({ project, verdict: { save, verdict, paths = [] } }: UntoldVerdict): string {
  const pushed = `${shown(project)}: your push of save ${save.slice(0, 12)}`
  if (verdict === 'merged') return `${pushed} was merged`
  const files = paths.length > 0 ? paths.map(shown).join(', ') : 'some files'
  return `${pushed} met other changes of ${files}: both versions are kept (\`quarn swap ${shellWord(project)}\` lists them)`
}
