import type { Unheld } from '../disk/scan.ts'
import type { Output } from './output.ts'

const WORDS: Record<Unheld['why'], string> = {
  unreadable: "left as it was, since it can't be read",
  name: 'left out, since no save can hold its name',
  link: 'left out, since it is a link',
  project: 'left out, since it is a project of its own',
  filled: 'left out, since another project fills its folder',
}

/** Names what no save takes, so that callers can tell the person, and count it as unsaved. */
export function tellUnheld(out: Output, unheld: Unheld[]): void {
  for (const { path, why } of unheld) {
    if (out.json) out.record('fileUnheld', { path, why })
    else out.line(`${WORDS[why]}: ${path}`)
  }
}
