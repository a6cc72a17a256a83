import { eventList } from '../../base/event-list.ts'
import { pathKey } from '../../install/path-key.ts'
import type { PushVerdict } from './project-record.ts'
import { loadProjects, saveProjects } from './projects-file.ts'

export type { PushVerdict } from './project-record.ts'

const verdictWatchers = eventList<[path: string, verdict: PushVerdict]>()
const verdictsTold = new Set<string>()

/** Hears the vault's verdicts on accepted pushes, each once. */
export function onPushVerdict(listener: (path: string, verdict: PushVerdict) => void): () => void {
  return verdictWatchers.on(listener)
}

/** Tells a verdict to the listeners, unless they have heard it. One whose clashes grew is told again. */
export function tellPushVerdict(path: string, verdict: PushVerdict): void {
  const key = [pathKey(path), verdict.save, verdict.verdict, verdict.paths?.length ?? 0].join('|')
  if (verdictsTold.has(key)) return
  verdictsTold.add(key)
  verdictWatchers.tell(path, verdict)
}

export type UntoldVerdict = { project: string; path: string; verdict: PushVerdict }

/** The verdicts that the command-line tool has not shown yet; they count as shown afterwards. */
export function takeVerdicts(): UntoldVerdict[] {
  const file = loadProjects()
  const untold: UntoldVerdict[] = []
  for (const { name, path, lastVerdict } of file.projects) {
    if (!lastVerdict || lastVerdict.cliTold) continue
    untold.push({ project: name, path, verdict: { ...lastVerdict } })
    lastVerdict.cliTold = true
  }
  if (untold.length > 0) saveProjects(file)
  return untold
}

export function resetForTests(): void {
  verdictWatchers.clear()
  verdictsTold.clear()
}
