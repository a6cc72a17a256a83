import { request } from 'node:http'
import { join } from 'node:path'
import { readFields } from '../../base/json-file.ts'
import { jsonOf } from '../../base/json-of.ts'
import { portOwner } from '../../base/port-owner.ts'
import { ownPidAlive, recordedPidAlive } from '../../base/process-alive.ts'
import { runsService } from './runs-service.ts'
import { askPatiently } from './silence.ts'

/** How the background service of a data folder is found and talked to. */
export type ServiceFile = {
  v: 1
  pid: number
  port: number
  token: string
  startedAt?: number
  build?: string
  kelm?: string | null
}

const ANSWER_MS = 3000

const SERVICE_FILE = 'engine-service.json'

export function serviceFileIn(folder: string): string {
  return join(folder, SERVICE_FILE)
}

/** The announcement of a data folder's service, or null. It says nothing about whether the service still runs. */
export function readServiceFile(folder: string): ServiceFile | null {
  const read = readFields(serviceFileIn(folder))
  const isWhole =
    read.v === 1 && Number.isInteger(read.pid) && Number.isInteger(read.port) && typeof read.token === 'string'
  return isWhole ? (read as ServiceFile) : null
}

/**
 * Whether the announced process still runs. Once it has crashed, its id can be another program's, and its port another
 * person's, who would be told whatever is asked of the service.
 */
export function serviceAlive({ pid, startedAt, port }: Partial<ServiceFile> & { pid: number }): boolean {
  if (!ownPidAlive(pid)) return false
  // A clock that was far behind when it started makes it older than the machine's start.
  if (typeof startedAt === 'number' && !recordedPidAlive(pid, startedAt) && !runsService(pid)) return false
  const listener = port === undefined ? undefined : portOwner(port)
  return listener === undefined || listener === process.getuid?.()
}

/** The same for whoever only sends a request: where the system tells whose program listens, nothing else matters. */
export function listensForUs(service: ServiceFile): boolean {
  const listener = portOwner(service.port)
  return listener === undefined ? serviceAlive(service) : listener === process.getuid?.()
}

export type ServiceAnswer = { status: number; json: unknown }

/** One request to the service; null when it does not answer. */
export function askService(
  service: ServiceFile,
  method: string,
  path: string,
  body?: unknown,
  timeoutMs = ANSWER_MS,
): Promise<ServiceAnswer | null> {
  const text = body === undefined ? undefined : JSON.stringify(body)
  const headers = {
    authorization: `Bearer ${service.token}`,
    ...(text !== undefined && { 'content-type': 'application/json', 'content-length': Buffer.byteLength(text) }),
  }
  return new Promise(settle => {
    const asked = request(
      { host: '127.0.0.1', port: service.port, method, path, headers, agent: false, timeout: timeoutMs },
      answer => {
        const chunks: Buffer[] = []
        answer.on('data', chunk => chunks.push(chunk))
        answer.on('error', () => settle(null))
        answer.on('end', () =>
          settle({ status: answer.statusCode ?? 0, json: jsonOf(Buffer.concat(chunks).toString('utf8')) }),
        )
      },
    )
    asked.on('timeout', () => asked.destroy())
    asked.on('close', () => settle(null))
    asked.on('error', () => settle(null))
    asked.end(text)
  })
}

export type FoundService = { file: ServiceFile; status: unknown }

/** The running service of a data folder, with its status; null when none runs. */
export async function findService(folder: string): Promise<FoundService | null> {
  const file = readServiceFile(folder)
  if (!file || !serviceAlive(file)) return null
  const answer = await askPatiently(ANSWER_MS, wait => askService(file, 'GET', '/v1/status', undefined, wait))
  return answer?.status === 200 ? { file, status: answer.json } : null
}
