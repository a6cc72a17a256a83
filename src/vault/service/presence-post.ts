import { isId } from '../../base/ids.ts'
import { agentName, presenceSessionOf, sessionKeyOf } from '../../install/agent-names.ts'
import { machineId, personName } from '../../install/machine-id.ts'
import { isInFolder } from '../../install/path-key.ts'
import { pathUnder } from '../agents/project-paths.ts'
import { readPosition } from '../history/position.ts'
import { workFor } from '../rules/agent-work.ts'
import { projectSwarmRule } from '../team/team-rules.ts'
import type { SaidSession, ServiceProject } from './service-host.ts'

type Branch = { id: string; name: string } | null

/** So many paths a session has at most, of each kind. */
const PATHS_MOST = 512

/** The message that tells a project's vault which agents work on it here, with the latest paths that `most` bytes hold. */
export async function presencePost(
  project: ServiceProject,
  sessions: SaidSession[],
  most = Number.POSITIVE_INFINITY,
): Promise<object> {
  const rule = await projectSwarmRule(project.repository)
  const said = rule === 'off' ? [] : sessions
  const branches = new Map<string, Branch>()
  for (const copy of new Set(said.map(session => session.copy ?? project.path))) {
    branches.set(copy, await branchOf(copy))
  }
  const name = personName()
  const told = said.map(session => {
    const paths = pathsOf(session, session.root ?? project.path)
    const work = rule === 'full' && session.work ? workFor(session.work, paths.editing) : undefined
    const branch = branches.get(session.copy ?? project.path) ?? null
    return { ...whoOf(session), branch, ...paths, ...(work && { work }) }
  })
  for (let count = PATHS_MOST; ; count /= 2) {
    const latest = told.map(({ editing, reading, ...one }) => {
      return { ...one, editing: editing.slice(-count), reading: reading.slice(-count) }
    })
    const post = { v: 1, kind: 'presence', machine: machineId(), ...(name && { name }), sessions: latest }
    if (count === 1 || Buffer.byteLength(JSON.stringify(post)) <= most) return post
  }
}

function whoOf({ client, session, model, status, at }: SaidSession): object {
  return {
    session: presenceSessionOf(client, session),
    key: sessionKeyOf(session),
    name: agentName(client, session),
    ...(model && { model }),
    client,
    status,
    at,
  }
}

async function branchOf(copy: string): Promise<Branch> {
  const position = await readPosition(copy).catch(() => null)
  const id = position?.branchId?.toLowerCase() ?? ''
  return position && isId(id) ? { id, name: position.branchName } : null
}

/** The session's files inside the project, as its paths. */
function pathsOf({ files, touched, skip = [] }: SaidSession, root: string): { editing: string[]; reading: string[] } {
  const paths = (of: string[]) =>
    of.filter(file => !skip.some(folder => isInFolder(file, folder))).flatMap(file => pathUnder(root, file) ?? [])
  const editing = paths(files)
  return { editing, reading: paths(touched).filter(path => !editing.includes(path)) }
}
