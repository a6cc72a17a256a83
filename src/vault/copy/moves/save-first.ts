import { firstThree } from '../view/view-dry-run.ts'

/** The refusal of a move that would write over unsaved edits; undefined when the engine's output tells of none. */
export function saveFirstWords(out: string): string | undefined {
  if (!/Local modifications prevent synchronization|File has local changes/i.test(out)) return undefined
  const named = [...out.matchAll(/File has local changes:[ \t]*(.+?)(?: \([^(\n]*)?$/gim)].map(match =>
    match[1]!.trim(),
  )
  const paths = [...new Set(named)]
  return paths.length > 0
    ? `save first: you have unsaved changes to ${firstThree(paths)}, which the incoming version also changes`
    : 'save first: this folder has unsaved changes that the incoming version also changes'
}
