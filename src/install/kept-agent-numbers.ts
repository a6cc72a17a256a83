import { join } from 'node:path'
import { isId } from '../base/ids.ts'
import { readFields } from '../base/json-file.ts'
import { isRecord } from '../base/json-of.ts'
import { replaceFile } from '../base/replace-file.ts'
import { presenceSessionOf } from './agent-names.ts'
import { isInFolder } from './path-key.ts'
import { vaultHost } from './vault-host.ts'

const AGENT_NUMBERS_FILE = 'agent-numbers.json'
const AGENT_NUMBERS_KEPT = 2000

/** The number that a team's board gave an agent's session in a project, and when and where that was noted. */
type KeptNumber = { n: number; at: number; root?: string }
/** By the session's presence key, then by repository. */
type KeptNumbers = { v: 1; numbers: Record<string, Record<string, KeptNumber>> }

/** Notes the numbers of agents' sessions in a project. A failure is nobody's concern: the next answer brings them again. */
export function noteAgentNumbers(
  repository: string,
  root: string | undefined,
  given: { session: string; number: unknown }[],
): void {
  const valid = given.filter(({ session, number }) => /^[0-9a-f]{16}$/.test(session) && isCount(number))
  if (valid.length === 0 || !isId(repository)) return
  const kept = readKeptNumbers()
  let changed = false
  for (const { session, number } of valid as { session: string; number: number }[]) {
    const known = kept.numbers[session]?.[repository]
    if (known?.n === number && (root === undefined || known.root === root)) continue
    kept.numbers[session] = {
      ...kept.numbers[session],
      [repository]: { n: number, at: Date.now(), ...(root !== undefined && { root }) },
    }
    changed = true
  }
  if (!changed) return
  try {
    replaceFile(numbersFile(), JSON.stringify(withoutOldest(kept)))
  } catch {}
}

export function readKeptNumbers(): KeptNumbers {
  const read = readFields(numbersFile())
  const isWhole = read.v === 1 && isRecord(read.numbers) && Object.values(read.numbers).every(isRecord)
  return isWhole ? (read as KeptNumbers) : { v: 1, numbers: {} }
}

/** The number last noted for an agent's session, best one noted for a project that holds the folder. */
export function keptNumberOf(
  client: string,
  session: string,
  folder: string | undefined,
  { numbers }: KeptNumbers,
): number | null {
  const all = Object.values(numbers[presenceSessionOf(client, session)] ?? {})
  const here = folder === undefined ? [] : all.filter(({ root }) => root !== undefined && isInFolder(folder, root))
  const latest = (here.length > 0 ? here : all).sort((a, b) => b.at - a.at)[0]
  return latest?.n ?? null
}

export function keptAgentNumber(client: string, session: string, folder?: string): number | null {
  return keptNumberOf(client, session, folder, readKeptNumbers())
}

function withoutOldest(kept: KeptNumbers): KeptNumbers {
  const all = Object.entries(kept.numbers).flatMap(([session, projects]) =>
    Object.entries(projects).map(([repository, number]) => ({ session, repository, number })),
  )
  if (all.length <= AGENT_NUMBERS_KEPT) return kept
  const numbers: KeptNumbers['numbers'] = {}
  for (const { session, repository, number } of all
    .sort((a, b) => b.number.at - a.number.at)
    .slice(0, AGENT_NUMBERS_KEPT)) {
    numbers[session] = { ...numbers[session], [repository]: number }
  }
  return { v: 1, numbers }
}

function numbersFile(): string {
  return join(vaultHost().userDataDir(), AGENT_NUMBERS_FILE)
}

function isCount(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0
}
