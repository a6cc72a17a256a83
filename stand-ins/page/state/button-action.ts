import { computed, type ReadonlySignal, signal } from '@preact/signals'
import { told } from './just-done.ts'
import { project } from './place.ts'

/** Why something was not done, in Velloran's own words; `broken` when the call itself failed. */
type Refused = { error: string; code?: string; broken?: true }

export type Action<Given extends unknown[]> = {
  (...given: Given): Promise<void>
  busy: ReadonlySignal<boolean>
  refused: ReadonlySignal<Refused | undefined>
  /** The same once more, or with something changed in it. */
  again(change?: (...given: Given) => Given): Promise<void>
  /** The same, after that which is under way: it began before somebody wanted this one. */
  next(...given: Given): Promise<void>
  forget(): void
}

/**
 * What a button or key does: meanwhile `busy`, and what went wrong stays told until the next try. Whether it is meant is
 * asked once, however often it has to be tried.
 */
export function action<Given extends unknown[]>(
  does: (...given: Given) => Promise<unknown>,
  isMeant?: (...given: Given) => Promise<boolean>,
): Action<Given> {
  const busy = signal(false)
  const refused = signal<Refused>()
  let last: Given | undefined
  let running = Promise.resolve()

  const forget = () => void (refused.value = undefined)
  const run = async (...given: Given) => {
    if (!busy.value) await (running = carryOut(given))
  }
  const carryOut = async (given: Given) => {
    last = given
    busy.value = true
    refused.value = undefined
    unreached.delete(forget)
    told.value = undefined
    try {
      refused.value = await patiently(async () => refusalIn(await does(...given)))
    } catch (error) {
      refused.value = { error: messageOf(error), broken: true }
    }
    busy.value = false
    if (refused.value?.error.includes('reached')) unreached.add(forget)
  }
  const ask = async (...given: Given) => {
    if (busy.value || (isMeant && !(await isMeant(...given)))) return
    await run(...given)
  }
  const again = async (change = (...given: Given) => given) => last && run(...change(...last))
  const next = async (...given: Given) => {
    const at = project.peek()
    await running
    if (at === project.peek()) await ask(...given)
  }
  return Object.assign(ask, { busy, refused, again, next, forget })
}

/** What was refused since the cloud could not be reached. */
const unreached = new Set<() => void>()

/** It is back, and those reasons are none any more. */
export function forgetUnreached(): void {
  for (const forget of unreached) forget()
  unreached.clear()
}

/** The same for the open project: whoever opens another one meanwhile is told there how that one stands. */
export function actionHere<Given extends unknown[]>(...what: Parameters<typeof action<Given>>): Action<Given> {
  const each = new Map<string | undefined, Action<Given>>()
  const of = (root: string | undefined): Action<Given> => {
    const known = each.get(root) ?? action(...what)
    each.set(root, known)
    return known
  }
  const here = () => of(project.peek())
  return Object.assign((...given: Given) => here()(...given), {
    busy: computed(() => of(project.value).busy.value),
    refused: computed(() => of(project.value).refused.value),
    again: (change?: (...given: Given) => Given) => here().again(change),
    next: (...given: Given) => here().next(...given),
    forget: () => here().forget(),
  })
}

const PATIENCE_MS = 10_000
const MOMENT_MS = 400

/** Where Velloran is busy with the project and asks to try again in a moment, the page does that for the person. */
async function patiently(work: () => Promise<Refused | undefined>): Promise<Refused | undefined> {
  const at = project.peek()
  for (const end = Date.now() + PATIENCE_MS; ; ) {
    const refused = await work()
    if (!refused?.error.includes('try again in a moment') || Date.now() > end) return refused
    await new Promise(later => setTimeout(later, MOMENT_MS))
    // It would be done to the project that is open now.
    if (at !== project.peek()) return refused
  }
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** A chooser that was closed is no refusal, nor a question that was answered with a no. */
function refusalIn(answer: unknown): Refused | undefined {
  const { ok, error, code } = (answer ?? {}) as { ok?: boolean; error?: string; code?: string }
  const isMeant = !['canceled', 'not done: you cancelled it'].includes(error!) && code !== 'not_confirmed'
  if (ok !== false || !isMeant) return undefined
  return { error: error ?? 'that was not possible', ...(code && { code }) }
}
