import { plainLine } from '../../src/base/plain-text.ts'
import { saved } from '../../src/vault/copy/saves/save-events.ts'
import { projectsNow, recordAt } from '../../src/vault/projects/projects-file.ts'
import { runtime } from '../../src/vault/turns/runtime.ts'
import { projectShown } from '../answers/answer.ts'
import { unheldWords } from '../answers/unsavable-words.ts'

const LOOK_MS = 2000

/** Tells each save that projects make by themselves, and what keeps them from it. Answers what ends it. */
export function tellSaves(): () => void {
  tellTroubles()
  const timer = setInterval(tellTroubles, LOOK_MS)
  const unheard = saved.on((root, number) => tell(recordAt(root)?.name, number ? `saved #${number}` : 'saved'))
  return () => {
    clearInterval(timer)
    unheard()
  }
}

const told = new Map<string, string>()

/** Says once what keeps a project, or some file of it, from being saved or sent. */
function tellTroubles(): void {
  for (const { path, name } of projectsNow().projects) {
    const { status, detail = '', unheld } = runtime.get(path) ?? { status: 'ready' }
    const trouble = status === 'error' || status === 'conflict' ? detail : (unheldWords(unheld) ?? '')
    if (trouble !== '' && trouble !== told.get(path)) tell(name, trouble)
    told.set(path, trouble)
  }
}

function tell(name = 'a project', what: string): void {
  console.log(`${new Date().toTimeString().slice(0, 5)}  ${projectShown(name)}: ${plainLine(what)}`)
}
