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
import { BOTH_CHANGED } from '../src/vault/copy/clashes/merging/detect-conflict.ts'
import { SAVE_FIRST } from '../src/vault/copy/files/unsaved-edits.ts'
import { STAGE_AGAIN } from '../src/vault/copy/saves/commit/files-in-part.ts'
import { MOVE_AWAY } from '../src/vault/copy/transfer/files-in-the-way.ts'
import { type Answer, advise } from './answer.ts'
import { wordsAsked } from './command-list.ts'
import type { Asked } from './project-named.ts'

/** After a refusal of the cloud, tells the ways on from there. */
export function adviseOn(given: Answer & { code?: string; rung?: string | null }, { project }: Asked): void {
  if (given.ok) return
  if (given.code === REMOTE_GONE) {
    const isKeptOff = given.error === KEPT_OFF_WORDS
    advise(isKeptOff ? notOnItHow(project.name) : remoteGoneHow(project.name, project.cloudDeletedUntil))
  }
  // Who has no sign-in at all hears of it with every refusal.
  if (given.code === SIGNED_OUT && currentShareCredential() !== '') advise(signedOutAdvice(project.name))
  if (given.code === 'rung_too_low' && given.rung === null) advise(notOnItHow(project.name))
  // A copy of somebody else's project can only be published as another one.
  if (/belongs to another project|already, and you may not write to it/.test(given.error ?? '')) {
    advise(`  publish it as a project of your own:  quarn republish ${shellWord(project.name)} --yes`)
  }
  if (given.error?.endsWith(BOTH_CHANGED)) advise(waitingMergeWords(project.name))
  if (given.error?.endsWith(STAGE_AGAIN)) advise(`  quarn diff ${shellWord(project.name)} --blocks`)
  if (/ erased from history/.test(given.error ?? '')) advise(erasedAdvice(project.name))
  if (given.error?.startsWith(MOVE_AWAY))
    advise(
      `  or this copy leaves it out:  quarn sparse-checkout ${shellWord(project.name)} --mode exclude --set <path>`,
    )
  // A save that was killed leaves its files staged.
  if (given.error?.startsWith(SAVE_FIRST) || given.error?.includes('staged state'))
    advise(`  quarn commit ${shellWord(project.name)}`)
}

function erasedAdvice(name: string): string[] {
  return [
    `  take them away here, too:  quarn pull ${shellWord(name)}`,
    `  or have them for everybody again:  quarn push ${shellWord(name)} --bring-back <path>`,
  ]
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
