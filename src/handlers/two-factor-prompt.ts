import { eventList } from '../base/event-list.ts'
import type { OnTwoFactor } from './sign-in-module.ts'

/** A sign-in waits for a code that only the person has. */
export const twoFactorNeeded = eventList<[{ email: string; retry: boolean; error?: string | undefined }]>()

type Prompt = { resolve(code: string): void; reject(error: Error): void }
let waiting: Prompt | undefined

/** Runs a sign-in that may have the page ask for codes. A newer one ends the question of the one before. */
export async function withTwoFactor<Done>(email: string, signIn: (ask: OnTwoFactor) => Promise<Done>): Promise<Done> {
  let own: Prompt | undefined
  try {
    return await signIn(
      asked =>
        new Promise((resolve, reject) => {
          endPrompt('superseded by a newer sign-in')
          own = waiting = { resolve, reject }
          twoFactorNeeded.tell({ email: asked.email || email, retry: asked.retry === true, error: asked.error })
        }),
    )
  } finally {
    // One that was superseded leaves the newer question alone.
    if (waiting === own) waiting = undefined
  }
}

/** Answers whether a sign-in waited for the code. */
export function giveCode(code: string): boolean {
  const prompt = waiting
  waiting = undefined
  prompt?.resolve(code)
  return prompt !== undefined
}

export function endPrompt(why: string): void {
  const prompt = waiting
  waiting = undefined
  prompt?.reject(new Error(why))
}
