export type SaveMade = { number: number; signature: string }

/** The last save that a commit's output names. */
export function saveMadeIn(out: string): SaveMade | undefined {
  const plain = out.replace(/\x1b\[[\d;]*m/g, '')
  const signature = [...plain.matchAll(/Signature\s*:\s*([0-9a-f]{64})/g)].at(-1)?.[1]
  const number = [...plain.matchAll(/Revision\s*:\s*(\d+)/g)].at(-1)?.[1]
  return signature ? { number: Number(number ?? 0), signature } : undefined
}

/** Why the engine refused a commit, as far as it says so. */
export function commitRefusedFor(out: string): string | undefined {
  const reason = [...out.matchAll(/Commit failed: (.+)$/gm)].at(-1)?.[1]
  return reason?.replace(/\s*\(fork patch \d+\)\s*$/, '').trim()
}
