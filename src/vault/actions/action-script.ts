import { ACTIONS_DIR } from '../rules/action-fields.ts'

const LONGEST = 200
const RUN_LINE = /^\s*(?:-\s*)?run\s*:/
const NAMED = /(?:^|[\s'"=])(?:\.\/)?(\.velloran\/actions\/[A-Za-z0-9_][A-Za-z0-9._/-]*)/m

/** The script that a definition's run lines start; nothing when they name none in the actions folder. */
export function actionScriptOf(text: string): string | null {
  const lines = text.split(/\r?\n/).filter(line => RUN_LINE.test(line))
  const named = NAMED.exec(lines.join('\n'))?.[1]
  return named === undefined ? null : actionScriptPath(named)
}

/** A script's path in its project, however it was written; nothing when it can't be an action's script. */
export function actionScriptPath(path: string): string | null {
  const rest = String(path)
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\.\//, '')
    .replace(/^\.velloran\/actions\//, '')
  const isScript =
    rest.length <= LONGEST &&
    rest.split('/').every(part => /^[A-Za-z0-9_][A-Za-z0-9._-]*$/.test(part)) &&
    // Where letter case doesn't count, "deploy.YML" is the definition of `deploy`.
    !/\.ya?ml$/i.test(rest)
  return isScript ? `${ACTIONS_DIR}/${rest}` : null
}
