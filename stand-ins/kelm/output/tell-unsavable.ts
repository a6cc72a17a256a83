import type { Unsavable } from '../disk/scan.ts'
import type { Output } from './output.ts'

const WORDS: Record<Unsavable['why'], string> = {
  unreadable: "left as it was, since it can't be read",
  name: 'left out, since no save can hold its name',
  link: 'left out, since it is a link',
  project: 'left out, since it is a project of its own',
  filled: 'left out, since another project fills its folder',
}

/** Names what no save takes, so that callers can tell the person, and count it as unsaved. */
export function tellUnsavable(out: Output, unsavable: Unsavable[]): void {
  for (const { path, why } of unsavable) {
    if (out.json) out.record('fileUnsavable', { path, why })
    else out.line(`${WORDS[why]}: ${path}`)
  }
}
