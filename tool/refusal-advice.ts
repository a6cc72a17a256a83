import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { foldersAbove } from '../src/base/files-and-folders.ts'
import { shellWord } from '../src/base/shell-word.ts'
import { currentShareCredential } from '../src/vault/cloud/credential.ts'
import {
  KEPT_OFF_WORDS,
  notOnItHow,
  REMOTE_GONE,
  remoteGoneHow,
  SIGNED_OUT,
  signedOutHow,
} from '../src/vault/cloud/no-cloud-words.ts'
import { signInKnown, signInRefused } from '../src/vault/cloud/vault-tokens.ts'
import { BOTH_CHANGED } from '../src/vault/copy/clashes/merging/detect-conflict.ts'
import { SAVE_FIRST } from '../src/vault/copy/files/unsaved-edits.ts'
import { STAGE_AGAIN } from '../src/vault/copy/saves/commit/files-in-part.ts'
import { MOVE_AWAY } from '../src/vault/copy/transfer/files-in-the-way.ts'
import { HISTORY_DAMAGED } from '../src/vault/engine/copy-status.ts'
import { vaultRemoteRefusal } from '../src/vault/engine/vault-address.ts'
import { wordsAsked } from './command-list.ts'
import { usesLocalCloud } from './local-cloud.ts'
import { projectAsked } from './name-project-in-advice.ts'

/** How the engine says that something is left of a copy's history, and not all that it needs. */
const HISTORY_MISSING = 'there is no repository in'

/** How refusals say that the cloud is not there. */
const NO_ANSWER = /fetch failed|ECONNREFUSED|(cannot|could not) be reached/i

/** How refusals say that a project came from another cloud than the one on this machine. */
const OTHER_CLOUD = 'is not the cloud that this program uses now'

/** How refusals say that nobody is signed in, or that the cloud knows the sign-in no more. */
const SIGN_IN = /sign(ed)? (in|out)|not authenticated|HTTP 401/i
const SIGN_IN_AGAIN = /^(.*: )?sign in first|^signed out$|not authenticated/i

/**
 * Whether a refusal says in one of the cloud's own ways that it opens this project to nobody signed in here: the vault, the
 * hub and the site each have another.
 */
export const isClosedProject = (error = ''): boolean =>
  /^no such project(, or you are not on it)?$|the vault has no such project|answered 404: no such project/.test(error)

/** The next step after a refusal that any command may meet; empty when there is none, or the refusal names it. */
export function wayOn(error: string): string {
  const roots = /EACCES|EPERM/.test(error) && rootsInHome(error)
  if (roots)
    return `  ${roots} belongs to root, as after a command with sudo; to take it back:\n  sudo chown -R "$(id -un)" ${shellWord(roots)}`
  if (error.includes(HISTORY_DAMAGED) || error.includes(HISTORY_MISSING))
    return '  a project in the cloud comes back once its folder is moved away, after `quarn forget <project>`, with `quarn clone <project> --all`\n  any other begins a new history with `quarn init`, given its folder'
  if (usesLocalCloud() && (error.includes(OTHER_CLOUD) || (SIGN_IN.test(error) && isOfOtherCloud())))
    return '  a project that you were invited to: `quarn auth join`, with the key of your invitation\n  one of a cloud that is lost: `quarn disconnect <project>`, and `quarn push <project>` sends it to this one'
  if (usesLocalCloud() && NO_ANSWER.test(error)) return '  the cloud on this machine runs with: quarn start'
  if (/could not answer; try again|quarn auth login/.test(error)) return ''
  const signsIn = currentShareCredential() === '' ? SIGN_IN : SIGN_IN_AGAIN
  if (!signsIn.test(error)) return ''
  if (signInKnown()) return '  with an account that is on the project: yours is not'
  // The background service may have asked, and then only it knows whether the cloud knew the sign-in.
  const isOn = currentShareCredential() !== '' && !signInRefused()
  return isOn
    ? '  if `quarn auth status` says that you are, your account is not on the project'
    : '  sign in with: quarn auth login'
}

/** Whether the project asked about came from another cloud, as that of somebody who was invited there and has signed out. */
function isOfOtherCloud(): boolean {
  const project = projectAsked()
  return !!project && vaultRemoteRefusal(project.path, [])?.includes(OTHER_CLOUD) === true
}

/** What belongs to the system's own user in the home of another one, on the way to a path that a refusal names. */
function rootsInHome(error: string): string | undefined {
  const home = `${homedir()}/`
  const at = error.indexOf(home)
  if (at < 0 || !process.getuid?.()) return undefined
  const path = error.slice(at).split(/'| cannot be /, 1)[0]!
  const isRoots = (place: string) => {
    try {
      return place.startsWith(home) && statSync(place).uid === 0
    } catch {
      return false
    }
  }
  return [...foldersAbove(path), path].find(isRoots)
}

/** What is read of an answer to tell the ways on from it. */
export type Refusable = { ok: boolean; error?: string; code?: string; rung?: string | null; paths?: string[] }

/** The ways on from a refusal of the vault or the cloud. */
export function waysOn(
  { ok, error = '', code, rung, paths }: Refusable,
  { name, cloudDeletedUntil }: { name: string; cloudDeletedUntil?: number },
): string[] {
  if (ok) return []
  const project = shellWord(name)
  const ways = [
    code === REMOTE_GONE && (error === KEPT_OFF_WORDS ? notOnItHow(name) : remoteGoneHow(name, cloudDeletedUntil)),
    // Whoever cut it short asks the same command again.
    code === 'over_limit' && `  ${overLimitWords()}`,
    // Who has no sign-in at all hears of it with every refusal.
    code === SIGNED_OUT && currentShareCredential() !== '' && signedOutAdvice(name),
    code === 'rung_too_low' && rung === null && notOnItHow(name),
    // A copy of somebody else's project can only be published as another one.
    /belongs to another project|already, and you may not write to it/.test(error) &&
      `  publish it as a project of your own:  quarn republish ${project} --yes`,
    error.endsWith(BOTH_CHANGED) && waitingMergeWords(name),
    /Catch up to .* first|get up to date first/i.test(error) && `  quarn pull ${project}`,
    error.endsWith(STAGE_AGAIN) && `  quarn diff ${project} --blocks`,
    code === 'obliterated' &&
      `  or have it for everybody again:  quarn push ${project} --bring-back ${paths?.length ? shellWord(paths.join(',')) : '<path>'}`,
    error.startsWith(MOVE_AWAY) &&
      `  or this copy leaves it out:  quarn sparse-checkout ${project} --mode exclude --set <path>`,
    // A save that was killed leaves its files staged.
    (error.startsWith(SAVE_FIRST) || error.includes('staged state')) && `  quarn commit ${project}`,
  ]
  return ways.flatMap(lines => lines || [])
}

/** How the vault's "yes" and "only" are said to the command that was asked for. */
function overLimitWords(): string {
  const part = { clone: '--folders <a,b>', pull: '--only <folder>' }[wordsAsked()[0] ?? '']
  return part ? `--yes takes all, ${part} a part` : '--yes takes all'
}

/** What was to be sent is sent after the sign-in; anything else is asked for again. */
function signedOutAdvice(name: string): string[] {
  const how = signedOutHow(name)
  return wordsAsked()[0] === 'push' ? how : [how[0]!, '  then the same again']
}

/** The ways out of a merge that stopped at files both sides changed. */
export function waitingMergeWords(project: string): string {
  return `a merge is waiting: \`quarn resolve ${shellWord(project)} mine|theirs|file\` finishes it, \`abort\` undoes it`
}
