import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../base/replace-file.ts'
import { isNothingMarked } from '../rules/never-share-rules.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { ignoreText } from './never-share-list.ts'

/** Lies in a copy whose own keys and environment files stay out of saves, whatever preset others gave the project. */
const STAY_OUT = 'velloran-secrets-stay-out'

/**
 * Whether the project shares keys and environment files too (the Nothing preset). Everybody in the project can write
 * that into its list, so it counts only in copies that came with it and where it was written here.
 */
export function holdsSecretsAt(root: string): boolean {
  return isMarked(root) && !existsSync(join(root, QUARN_DIR, STAY_OUT))
}

/** Whether a copy is in use and keeps its secrets out of saves, so that no engine run may end that. */
export function keepsSecretsOut(root: string): boolean {
  return !holdsSecretsAt(root) && existsSync(root) && readdirSync(root).some(name => name !== QUARN_DIR)
}

/** After a run that may have brought the Nothing preset into a copy that keeps its secrets out: it goes on doing so. */
export function keepSecretsOut(root: string): void {
  if (!holdsSecretsAt(root)) return
  const note = join(root, QUARN_DIR, STAY_OUT)
  replaceFile(note, '', { flush: false })
  console.warn(
    `[never-share] ${root}: others set this project to share keys and environment files too; those of this copy stay out of its saves until you delete ${note}`,
  )
}

/** Whoever writes the preset here anew means it. */
export function forgetSecretsNote(root: string): void {
  const note = join(root, QUARN_DIR, STAY_OUT)
  // Asked before most engine runs, and there hardly ever is one.
  if (existsSync(note)) rmSync(note, { force: true })
}

export function isMarked(root: string): boolean {
  return isNothingMarked((ignoreText(root) ?? '').split(/\r?\n/))
}
