import { isSeenWhole, type Question } from '../base/question.ts'
import type { Box, Desktop, Window } from '../desktop/desktop.ts'

/** Where the buttons stand: the first is the one that Escape, Return and closing the box press, too. */
const [NO, YES] = [0, 1]

/** Whether the person says yes to a question. No page can: it is a box of the desktop's. */
export async function agrees(desktop: Pick<Desktop, 'ask'>, question: Question, over?: Window): Promise<boolean> {
  if (!isSeenWhole(question)) {
    console.warn(`[question] not asked, as no box shows all of it: ${question.text.slice(0, 200)}`)
    return false
  }
  const { title, text, detail, yes, no = 'Cancel', calm } = question
  const kind = calm ? 'question' : 'warning'
  const box: Box = { kind, text, detail, buttons: [no, yes], cancel: NO, standard: NO }
  return (await desktop.ask(title ? { ...box, title } : box, over)) === YES
}
