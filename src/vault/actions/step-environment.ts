import type { RunClaim } from './run-claim.ts'

/** All of this machine's environment that a step sees: what programs need to start, and no keys of its owner. */
const STEP_ENV_KEEP = new Set([
  'PATH',
  'PATHEXT',
  'HOME',
  'USERPROFILE',
  'HOMEDRIVE',
  'HOMEPATH',
  'USER',
  'USERNAME',
  'LOGNAME',
  'SHELL',
  'COMSPEC',
  'TEMP',
  'TMP',
  'TMPDIR',
  'LANG',
  'LANGUAGE',
  'LC_ALL',
  'LC_CTYPE',
  'TERM',
  'TZ',
  'SYSTEMROOT',
  'SYSTEMDRIVE',
  'WINDIR',
  'OS',
  'PROCESSOR_ARCHITECTURE',
  'NUMBER_OF_PROCESSORS',
  'APPDATA',
  'LOCALAPPDATA',
  'PROGRAMDATA',
  'PROGRAMFILES',
  'PROGRAMFILES(X86)',
  'COMMONPROGRAMFILES',
  'NODE_PATH',
])

/**
 * Variables by which a system, a shell, a language or a build tool starts other code than a step names. Programs agree on
 * how such names end, and no list has them all.
 */
const STEERING_ENDS =
  /(?:FLAGS|PATH|PATHEXT|SHELL|HOME|OPTS?|LIB|STARTUP)$|(?:^|_)(?:OPTIONS?|ARGS|COMMAND|CMD|PRELOAD|EDITOR|PAGER|BROWSER|ASKPASS|WRAPPER|LAUNCHER|LINKER)$/
const STEERS =
  /^(?:COMSPEC|SYSTEMROOT|WINDIR|USERPROFILE|ENV|BASH_ENV|PS4|MAKEFILES|(?:LD|DYLD)_.+|GIT_(?:SSH|EXTERNAL_DIFF|CONFIG_.+)|NPM_CONFIG_(?:USERCONFIG|GLOBALCONFIG)|CC|CXX|CPP|LD|AR|AS|MAKE)$/

/** A secret that would change what the steps start. Whoever approved the run could read the steps, but no secret. */
export function steeringSecret({ secrets = {} }: Pick<RunClaim, 'secrets'>): string | undefined {
  return Object.keys(secrets).find(name => STEERS.test(name.toUpperCase()) || STEERING_ENDS.test(name.toUpperCase()))
}

export type StepEnvironment = Record<string, string>

function stepEnvFrom(env: Record<string, string | undefined>): StepEnvironment {
  const kept = Object.entries(env).filter(([name, value]) => value && STEP_ENV_KEEP.has(name.toUpperCase()))
  return Object.fromEntries(kept) as StepEnvironment
}

/** No system starts a program with a longer variable. */
const LONGEST_VARIABLE = process.platform === 'win32' ? 30_000 : 120_000

/** As many of the changed files as the steps' environment can name. */
export function changedInEnvironment(changed: readonly string[]): string[] {
  let length = 0
  const beyond = changed.findIndex(path => (length += Buffer.byteLength(path) + 1) > LONGEST_VARIABLE)
  return beyond < 0 ? [...changed] : changed.slice(0, beyond)
}

/** What the steps of a run find in their environment; later members stand over earlier ones of the same name. */
export function stepEnvironment(
  { run, ask, secrets = {} }: RunClaim,
  changed: readonly string[],
  outputFile: string,
  env: Record<string, string | undefined> = process.env,
): StepEnvironment {
  const inputs = Object.entries(ask.inputs ?? {}).map(([name, value]) => [inputName(name), textOf(value)])
  return {
    ...stepEnvFrom(env),
    ...secrets,
    QUARN_ACTION: ask.action,
    QUARN_RUN: String(run),
    QUARN_BRANCH: ask.branch_name ?? ask.branch,
    QUARN_SAVE: ask.save,
    QUARN_SAVE_NUMBER: String(ask.number),
    QUARN_OUTPUT: outputFile,
    QUARN_CHANGED: changed.join('\n'),
    CI: 'true',
    QUARN_TRIGGER: ask.trigger ?? 'push',
    ...Object.fromEntries(inputs),
  }
}

function inputName(name: string): string {
  return `QUARN_INPUT_${name.toUpperCase().replace(/[^A-Z0-9]/g, '_')}`
}

function textOf(value: unknown): string {
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')
}
