import { kelm } from '../../engine/kelm.ts'
import { kelmTransfer } from '../../engine/kelm-transfer.ts'
import { kelmRows } from '../../engine/output/kelm-rows.ts'
import { lastOutputLine } from '../../engine/output/output-lines.ts'
import { type PushRun, pushRun } from '../../engine/output/push-output.ts'
import { pushProgressLine } from './push-progress.ts'

const DEEPEST = 4

type ParentsPushed = {
  ok: boolean
  /** What went wrong on the way, for the push's output. */
  notes: string[]
  /** A parent branch takes no saves from this person. */
  kept: boolean
  /** A parent branch clashes with the vault. */
  clashes: boolean
}

const NOT_PUSHED: ParentsPushed = { ok: false, notes: [], kept: false, clashes: false }

/** Pushes the branch that a branch started from, when the vault lacks its saves, and that one's own parent first. */
export async function pushParents(root: string, branch?: string, depth = 0): Promise<ParentsPushed> {
  if (depth >= DEEPEST) return NOT_PUSHED
  const info = await kelm(root, ['--json', 'branch', 'info', ...(branch ? [branch] : [])], {
    offline: true,
  })
  const parent = String(kelmRows<{ parent?: unknown }>(info.out, 'branchInfo')[0]?.parent ?? '')
  if (!/^[0-9a-f]+$/i.test(parent) || /^0+$/.test(parent)) {
    const said = info.out
      .split('\n')
      .map(line => line.trim())
      .find(line => line !== '')
    return { ...NOT_PUSHED, notes: [`no parent branch read (${said?.slice(0, 160) ?? 'nothing'})`] }
  }

  let push = await pushBranch(root, parent)
  let above: ParentsPushed = { ...NOT_PUSHED, ok: true }
  if (!push.ok && push.lacksParent) {
    above = await pushParents(root, parent, depth + 1)
    if (above.ok) push = await pushBranch(root, parent)
  }
  if (push.ok) return above
  return {
    ok: false,
    notes: [...above.notes, `the parent branch's push: ${lastOutputLine(push.out, 200) ?? 'failed'}`],
    kept: above.kept || push.parentRefuses,
    clashes: above.clashes || push.mergeHere,
  }
}

async function pushBranch(root: string, id: string): Promise<PushRun> {
  const args = ['branch', 'push', id, '--fast-forward-merge']
  return pushRun(await kelmTransfer(root, args, { onLine: line => pushProgressLine(root, line) }))
}
