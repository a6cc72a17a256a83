import { randomBytes } from 'node:crypto'
import { isForPlayer, UI_NOT_OPEN } from '../service-calls/show-in-app.ts'
import { fine, type RouteAnswer, refusal } from './service-door.ts'

/** Questions of other processes that the person answers in the linked application. */
export type UiAsks = {
  /** Passes a question on and waits for its answer, unless the asker goes away. */
  ask(ask: Record<string, unknown>, show: (id: string) => void, gone: AbortSignal): Promise<RouteAnswer>
  /** Takes the application's answer. */
  done(answer: Record<string, unknown>): RouteAnswer
}

export function uiAsks(): UiAsks {
  const waiting = new Map<string, (answer: RouteAnswer) => void>()
  return {
    ask(ask, show, gone) {
      const id = randomBytes(8).toString('hex')
      const { waitMs, silence } = patience(ask)
      return new Promise(resolve => {
        const settle = (answer: RouteAnswer) => {
          waiting.delete(id)
          clearTimeout(timer)
          resolve(answer)
        }
        const timer = setTimeout(() => settle(silence), waitMs).unref()
        gone.addEventListener('abort', () => settle(silence))
        waiting.set(id, settle)
        show(id)
      })
    },
    done({ id, ...answer }) {
      const settle = typeof id === 'string' ? waiting.get(id) : undefined
      if (!settle) return notShown({ error: 'no ask waits with that id' })
      settle({ status: 200, body: { ok: answer.shown !== false, ...answer } })
      return fine()
    },
  }
}

export function appNotOpen(): RouteAnswer {
  return notShown({ shown: false, error: UI_NOT_OPEN.error })
}

/** How long a question waits, and what its asker hears when nobody answers. */
function patience(ask: Record<string, unknown>): { waitMs: number; silence: RouteAnswer } {
  if (typeof ask.confirm === 'string') {
    const error = 'nobody answered in the app within a minute'
    return { waitMs: 60_000, silence: notShown({ shown: false, timedOut: true, error }) }
  }
  if (isForPlayer(ask)) {
    const error =
      'the app did not finish setting the film up in time: is it open, and is the film one the preview plays?'
    return { waitMs: 20_000, silence: notShown({ shown: false, error }) }
  }
  return { waitMs: 4000, silence: appNotOpen() }
}

/** Asked in good order, but without an answer of the person: no error of the route. */
function notShown(fields: { error: string } & Record<string, unknown>): RouteAnswer {
  const { error, ...others } = fields
  return refusal(200, error, others)
}
