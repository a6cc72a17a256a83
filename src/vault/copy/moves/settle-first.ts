import type { PushOutcome } from './push-now.ts'

export type SettleFirstAnswer =
  | { ok: boolean; settled: string[]; push: PushOutcome; error?: string; code?: string }
  | {
      ok: false
      error: string
      code?: string
      clashes?: string[]
      beside?: string[]
      against?: string
      againstNumber?: number
    }

/** Lays others' versions beside the person's before anything is pushed; once settled, saves those files and pushes. */
export async function settleFirstPush(root: string): Promise<SettleFirstAnswer> {
  throw new Error(`not built: ${root}`)
}
