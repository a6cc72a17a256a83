/** How the background service of a data folder is found and talked to. */
export type ServiceFile = {
  v: 1
  pid: number
  port: number
  token: string
  startedAt: number
  build?: string
  kelm?: string | null
}

export const SERVICE_FILE = 'engine-service.json'

export function serviceFileIn(_folder: string): string {
  throw new Error('not built')
}

/** The announcement of a data folder's service, or null. It says nothing about whether the service still runs. */
export function readServiceFile(_folder: string): ServiceFile | null {
  throw new Error('not built')
}

export type ServiceAnswer = { status: number; json: unknown }

/** One request to the service; null when it does not answer. */
export function askService(
  _service: ServiceFile,
  _method: string,
  _path: string,
  _body?: unknown,
  _timeoutMs = 3000,
): Promise<ServiceAnswer | null> {
  throw new Error('not built')
}

/** The running service of a data folder, with its status; null when none runs. */
export async function findService(_folder: string): Promise<{ file: ServiceFile; status: unknown } | null> {
  throw new Error('not built')
}
