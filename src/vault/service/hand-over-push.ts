import { basename, resolve } from 'node:path'
import { asFields } from '../../base/json-of.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { insideDesktop } from '../engine/environment-switches.ts'
import { isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'
import { askService, type FoundService, findService } from '../service-calls/service-file.ts'
import { isServiceProcess } from '../service-calls/service-process.ts'
import { engineStamp, serviceAge } from './service-age.ts'
import { serviceStart } from './service-start.ts'

type QueuedPush = { queued: true } | { queued: false; why: string }

/** Hands a project's push to the background service, which goes on trying when this process has long ended. */
export async function pushQueued(
  folder: string,
  { identity, source }: { identity?: string; source?: string } = {},
): Promise<QueuedPush> {
  const root = resolve(folder)
  const why = (why: string): QueuedPush => ({ queued: false, why })
  if (isServiceProcess()) return why('this is the service')
  if (!isPublished(root)) return why('not published')
  if (projectOf(projectsNow(), root)?.unpushedAt === undefined) return why('nothing unsent')
  const service = await serviceForPush()
  if (typeof service === 'string') return why(service)
  const body = { path: root, ...engineStamp(), ...(identity && { identity }), ...(source && { source }) }
  const answer = await askService(service.file, 'POST', '/v1/push', body)
  if (answer?.status === 409 && asFields(answer.json).code === 'identity') {
    return why('the service is signed in as someone else')
  }
  return answer?.status === 200 ? { queued: true } : why(`the service answered ${answer?.status ?? 'nothing'}`)
}

/** The service that takes this process's pushes, or why there is none. */
async function serviceForPush(): Promise<FoundService | string> {
  const folder = vaultHost().userDataDir()
  const found = await findService(folder)
  const age = found && serviceAge(found.file, engineStamp())
  if (age === 'other') return 'the service runs another build'
  if (found && age === null) return found
  const script = autostartScript()
  if (script === null) return 'no service'
  if (!(await serviceStart(script)).ok) return 'the service did not start'
  return (await findService(folder)) ?? 'the service did not answer'
}

/** The script from which this process may start a service without being asked to, or null. */
export function autostartScript(): string | null {
  const allowed = process.env.VELLORAN_SERVICE_AUTOSTART
  if (allowed === '0' || (allowed !== '1' && !insideDesktop())) return null
  const script = process.argv[1] ?? ''
  return /^share-cli\.[cm]?js$/i.test(basename(script)) ? script : null
}

/** The service, started where this process may do so. */
export async function startWhereAllowed(): Promise<FoundService | null> {
  const script = autostartScript()
  if (script === null || !(await serviceStart(script)).ok) return null
  return findService(vaultHost().userDataDir())
}
