import { textsIn } from '../../../base/json-of.ts'
import type { BellMessage } from '../../cloud/notification-socket.ts'
import { changeProject, projectOf, projectsNow } from '../../projects/projects-file.ts'
import { type PushVerdict, tellPushVerdict } from '../../projects/push-verdicts.ts'

/** The vault shortens the saves it names; a shorter start could mean another save. */
const PREFIX_LEAST = 12

/** Hears the vault's verdict on an accepted push in a message of a project's notification socket. */
export function noteVerdictRing(root: string, ring: BellMessage): void {
  const record = projectOf(projectsNow(), root)
  const save = (record?.pendingVerdict?.save ?? record?.lastVerdict?.save ?? '').toLowerCase()
  if (!record || !/^[0-9a-f]{64}$/.test(save)) return
  const known = record.lastVerdict?.save === save ? record.lastVerdict : undefined
  const heard = verdictIn(ring, save, known)
  if (!heard) return

  const paths = heard.paths ?? []
  const news = !known || known.verdict !== heard.verdict || paths.length > (known.paths?.length ?? 0)
  const verdict: PushVerdict = news ? { save, ...heard, at: Date.now(), cliTold: false } : known
  if (news)
    changeProject(root, changed => {
      changed.lastVerdict = verdict
      if (changed.pendingVerdict?.save.toLowerCase() === save) delete changed.pendingVerdict
    })
  tellPushVerdict(root, verdict)
}

type Heard = Pick<PushVerdict, 'verdict' | 'paths'>

function verdictIn(ring: BellMessage, save: string, known: PushVerdict | undefined): Heard | undefined {
  if (ring.kind === 'superposed' && String(ring.save).toLowerCase() === save)
    return { verdict: 'superposed', paths: textsIn(ring.paths) }
  if (ring.kind !== 'head') return undefined
  if (namesSave(ring.superposed, save)) return { verdict: 'superposed', paths: known?.paths ?? [] }
  return namesSave(ring.saves, save) ? { verdict: 'merged' } : undefined
}

/** Whether a message's list of saves, or of their beginnings, names this one. */
export function namesSave(list: unknown, save: string): boolean {
  return textsIn(list).some(name => name.length >= PREFIX_LEAST && save.startsWith(name.toLowerCase()))
}
