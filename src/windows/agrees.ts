import { paced } from '../base/pace.ts'
import { isSeenWhole, type Question } from '../base/question.ts'
import type { Box, Desktop, Window } from '../desktop/desktop.ts'

/** Where the buttons stand: the first is the one that Escape, Return and closing the box press, too. */
const [NO, YES] = [0, 1]

/**
 * Nobody has read a box sooner. A page may have them click again and again where the button comes to lie: such a click was not
 * meant for the box, which is shown once more.
 */
const SOONEST_MS = 500

/** Whether the person says yes to a question. No page can: it is a box of the desktop's. Throws where nobody could read it. */
export async function agrees(desktop: Pick<Desktop, 'ask'>, question: Question, over?: Window): Promise<boolean> {
  if (!isSeenWhole(question)) {
    console.warn(`[question] not asked, as no box shows all of it: ${question.text.slice(0, 200)}`)
    throw new Error('not done: Velloran asks before this, and the question is too long to be shown')
  }
  const { title, text, detail, yes, no = 'Cancel', calm } = question
  const kind = calm ? 'question' : 'warning'
  const box: Box = { kind, text, detail, buttons: [no, yes], cancel: NO, standard: NO }
  for (;;) {
    const shownAt = Date.now()
    if ((await desktop.ask(title ? { ...box, title } : box, over)) !== YES) return false
    if (Date.now() - shownAt >= Math.floor(paced(SOONEST_MS))) return true
  }
}
