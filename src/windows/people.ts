import type { Person } from '../channels/person.ts'
import type { Windows } from '../channels/table.ts'
import type { Caller, Desktop, Window } from '../desktop/desktop.ts'
import { agrees } from './agrees.ts'
import { mainWindow, pageLeft } from './main-window.ts'

/** The latest box of each asker. */
const lastBox = new Map<number | string, Promise<unknown>>()

/** What the channels need of the windows: who sits before each, and how its page is told something. */
export function windowsOf(desktop: Desktop): Windows {
  return {
    channels: desktop.channels,
    personOf: caller => personBefore(desktop, caller),
    agrees: (caller, question) =>
      inTurn(caller.page.id, () => agrees(desktop, question, ownWindow(desktop, caller)), false),
    push(to, channel, ...payload) {
      for (const window of to === 'every window' ? desktop.windows() : [mainWindow()]) tell(window, channel, payload)
    },
  }
}

const ownWindow = (desktop: Desktop, { page }: Caller) => desktop.windows().find(window => window.page.id === page.id)

function personBefore(desktop: Desktop, caller: Caller): Person {
  const page = caller.page.id
  const own = () => ownWindow(desktop, caller)
  const focused = () => desktop.focused() ?? desktop.windows()[0]
  const over = {
    focused,
    caller: own,
    'caller-focused': () => own() ?? focused(),
    main: mainWindow,
  }
  return {
    page,
    choose: (choice, which = 'focused') => inTurn(page, () => desktop.choose(choice, over[which]()), []),
    tell: (event, ...payload) => tell(own(), event.channel, payload),
    whenGone: act => whenGone(page, act),
  }
}

function whenGone(page: number, act: () => void): () => void {
  const drop = pageLeft.on(left => {
    if (left !== page) return
    drop()
    act()
  })
  return drop
}

/** What a page asked that has gone meanwhile is a no. */
function inTurn<Answer>(page: number, show: () => Promise<Answer>, no: Answer): Promise<Answer> {
  let isGone = false
  const drop = whenGone(page, () => {
    isGone = true
  })
  return boxInTurn(page, async () => (isGone ? no : show())).finally(drop)
}

/** Shows a box once the one before it was answered, or whoever asks again and again could cover the screen with them. */
export function boxInTurn<Answer>(asker: number | string, show: () => Promise<Answer>): Promise<Answer> {
  const answered = (lastBox.get(asker) ?? Promise.resolve()).then(show)
  lastBox.set(
    asker,
    answered.catch(() => {}),
  )
  return answered
}

/** A page that just went away hears nothing, and nobody else is kept from hearing it. */
function tell(window: Window | undefined, channel: string, payload: unknown[]): void {
  try {
    window?.page.push(channel, ...payload)
  } catch {}
}
