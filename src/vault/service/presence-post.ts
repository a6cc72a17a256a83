import type { SaidSession, ServiceProject } from './service-host.ts'

/** The message that tells a project's vault which agents work on it here. */
export async function presencePost(_project: ServiceProject, _sessions: SaidSession[]): Promise<object> {
  return { v: 1, kind: 'presence', sessions: [] }
}
