import { eventList } from '../base/event-list.ts'
import { plainLine, plainText } from '../base/plain-text.ts'
import type { Box, Desktop } from '../desktop/desktop.ts'
import { warning } from '../handlers/wrap-handlers.ts'
import { setActionsConsent } from '../vault/actions/ask-before-action.ts'
import { setRunnerConsent } from '../vault/actions/runner.ts'
import { onUiAsk, type UiAnswer, type UiAsk, uiAnswer } from '../vault/service-calls/show-in-app.ts'
import { mainWindow, pageIsLoading, summonWindow, whenPageHears } from './main-window.ts'
import { boxInTurn } from './people.ts'

/** Questions that the page shows; it answers them on a channel of its own. */
export const questionForPage = eventList<[question: { id: string; ask: UiAsk }]>()

/** Has the person asked what other processes on this machine want to know from them. */
export function hearQuestions(desktop: Desktop): void {
  setRunnerConsent(async ask => ((await agrees(desktop, runnerBox(ask), 0)) ? 'yes' : 'no'))
  setActionsConsent(question => agrees(desktop, warning(question), 1))
  onUiAsk((id, ask) => {
    if (ask.confirm === 'runner-on') {
      void agrees(desktop, runnerBox(ask), 0)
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

/** A box of the desktop's, so that no page can say yes to it. */
function agrees(desktop: Desktop, box: Box, yes: number): Promise<boolean> {
  return boxInTurn('runner', async () => {
    const window = mainWindow() ?? desktop.windows()[0]
    if (window) summonWindow(window)
    return (await desktop.ask(box, window)) === yes
  })
}

function runnerBox(ask: UiAsk): Box {
  const machine = plainLine(ask.machine) || 'this computer'
  const place = `${ask.kind === 'team' ? 'the team' : 'the project'} ${plainLine(ask.place)}`
  return {
    kind: 'warning',
    title: 'Switch this computer on as a runner?',
    text: `Switch ${machine} on to run ${place}'s actions?`,
    detail: `${plainText(ask.warning)}\n\nYou can switch it off again in the project's Actions.`,
    buttons: ['Switch on', 'No'],
    cancel: 1,
    standard: 1,
  }
}
