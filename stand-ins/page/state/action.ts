import { type ReadonlySignal, signal } from '@preact/signals'

/** Why something was not done, in Velloran's own words; `broken` when the call itself failed. */
export type Refused = { error: string; code?: string; broken?: true }

export type Action<Given extends unknown[]> = {
  (...given: Given): Promise<void>
  busy: ReadonlySignal<boolean>
  refused: ReadonlySignal<Refused | undefined>
  /** The same once more, or with something changed in it. */
  again(change?: (...given: Given) => Given): Promise<void>
  forget(): void
}

/** What a button or key does: meanwhile `busy`, and what went wrong stays told until the next try. */
export function action<Given extends unknown[]>(does: (...given: Given) => Promise<unknown>): Action<Given> {
  const busy = signal(false)
  const refused = signal<Refused>()
  let last: Given | undefined

  const run = async (...given: Given) => {
    if (busy.value) return
    last = given
    busy.value = true
    refused.value = undefined
    try {
      refused.value = refusalIn(await does(...given))
    } catch (error) {
      refused.value = { error: messageOf(error), broken: true }
    }
    busy.value = false
  }
  const again = async (change = (...given: Given) => given) => last && run(...change(...last))
  return Object.assign(run, { busy, refused, again, forget: () => void (refused.value = undefined) })
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** A chooser that was closed is no refusal. */
function refusalIn(answer: unknown): Refused | undefined {
  const { ok, error, code } = (answer ?? {}) as { ok?: boolean; error?: string; code?: string }
  if (ok !== false || error === 'canceled') return undefined
  return { error: error ?? 'that was not possible', ...(code && { code }) }
}
