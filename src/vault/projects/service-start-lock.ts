export const SERVICE_LOCK = 'engine-service.lock'
export type StartLock = { file: string; token: string }

/** Takes the right to start the service of a data folder; throws when one runs or is starting. */
export function takeStartLock(_folder: string): StartLock {
  throw new Error('not built')
}

export function releaseStartLock(_lock: StartLock): void {
  throw new Error('not built')
}
