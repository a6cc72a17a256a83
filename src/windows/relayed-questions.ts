/*
 * Decides how a question from another process reaches the person and how the answer goes back.
 * Consent for actions and the 'runner-on' question go to agreesInFront, which asks through
 * `agrees`; the rest is told to the page through questionForPage. The page must already be up when
 * such a question comes, or the asker is refused at once.
 */
import { eventList } from '../base/event-list.ts'
import type { Question } from '../base/question.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { setActionsConsent } from '../vault/actions/ask-before-push.ts'
import { runnerQuestion } from '../vault/actions/runner.ts'
import { onUiAsk, type UiAnswer, type UiAsk, uiAnswer } from '../vault/service-calls/show-in-app.ts'
import { agrees } from './agrees.ts'
import { mainWindow, pageIsLoading, summonWindow, whenPageHears } from './main-window.ts'
import { boxInTurn } from './people.ts'

/** Questions that the page shows; it answers them on a channel of its own. */
export const questionForPage = eventList<[question: { id: string; ask: UiAsk }]>()

/** Has the person asked what other processes on this machine want to know from them. */
export function hearQuestions(desktop: Desktop): void {
  setActionsConsent(question => agreesInFront(desktop, question))
  onUiAsk((id, ask) => {
    if (ask.confirm === 'runner-on') {
      // A box that fails becomes an answer with `shown: false`, so the asker hears of the failure
      // too. The last catch covers uiAnswer itself.
      void agreesInFront(desktop, runnerQuestion(ask))
        .then((yes): UiAnswer => ({ shown: true, yes }))
        .catch((): UiAnswer => ({ shown: false, error: 'the dialog could not be shown' }))
        .then(answer => uiAnswer(id, answer))
        .catch(() => {})
      return
    }
    if (pageIsLoading()) {
      void uiAnswer(id, { shown: false, error: 'the app is still starting: ask again in a moment' }).catch(() => {})
      return
    }
    void whenPageHears(() => questionForPage.tell({ id, ask }))
  })
}

function agreesInFront(desktop: Desktop, question: Question): Promise<boolean> {
  return boxInTurn('runner', async () => {
    // The window is looked up when boxInTurn runs this callback, not when the question arrives.
    // Without any window, `agrees` gets undefined.
    const window = mainWindow() ?? desktop.windows()[0]
    if (window) summonWindow(window)
    return agrees(desktop, question, window)
  })
}
