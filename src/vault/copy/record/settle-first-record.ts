/** What a person was asked to settle before their first push. */
export type SettleFirstRecord = { against: string; paths: string[]; beside: string[]; at: number }

export function settleFirstFile(root: string): string {
  throw new Error(`not built: ${root}`)
}

/** None when there is none, or it is older than a week; its copies beside are removed then. */
export function readSettleFirst(root: string): SettleFirstRecord | null {
  throw new Error(`not built: ${root}`)
}

export function writeSettleFirst(root: string, record: SettleFirstRecord | null): void {
  throw new Error(`not built: ${root} ${record?.at}`)
}
