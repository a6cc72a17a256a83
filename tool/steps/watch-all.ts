import { plainLine } from '../../src/base/plain-text.ts'
import { saved } from '../../src/vault/copy/cycle/cycle-events.ts'
import { projectsNow } from '../../src/vault/projects/projects-file.ts'
import { runtime } from '../../src/vault/turns/runtime.ts'
import { startWatcher } from '../../src/vault/watching/folder-watch.ts'
import { projectShown } from '../answers/answer.ts'
import { unheldWords } from '../answers/unsavable-words.ts'

const LOOK_MS = 2000

/**
 * Watches every project and has it save itself, also those that other commands add meanwhile, and tells what happens.
 * Answers what ends it.
 */
export function watchAll(): () => void {
  let watched = new Map<string, string>()
  let listed: unknown
  const look = () => {
    const file = projectsNow()
    if (file !== listed) {
      listed = file
      const names = new Map(file.projects.map(({ path, name }) => [path, name]))
      for (const { path, idleMs } of file.projects) startWatcher({ path, autoVersion: true, idleMs })
      watched = names
    }
    tellTroubles(watched)
  }
  look()
  const timer = setInterval(look, LOOK_MS)
  const unheard = saved.on((root, number) => tell(watched.get(root), number ? `saved #${number}` : 'saved'))
  return () => {
    clearInterval(timer)
    unheard()
  }
}

const told = new Map<string, string>()

/** Says once what keeps a project, or some file of it, from being saved or sent. */
function tellTroubles(names: Map<string, string>): void {
  for (const [path, name] of names) {
    const { status, detail = '', unheld } = runtime.get(path) ?? { status: 'ready' }
    const trouble = status === 'error' || status === 'conflict' ? detail : (unheldWords(unheld) ?? '')
    if (trouble !== '' && trouble !== told.get(path)) tell(name, trouble)
    told.set(path, trouble)
  }
}

function tell(name = 'a project', what: string): void {
  console.log(`${new Date().toTimeString().slice(0, 5)}  ${projectShown(name)}: ${plainLine(what)}`)
}
