import { createHash, createHmac } from 'node:crypto'
import { lstatSync, readFileSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { localDataFolder } from '../../../base/program-folders.ts'
import { userName } from '../../../base/user-name.ts'

const WINDOWS = process.platform === 'win32'
const KELM_HOMES = WINDOWS ? ['APPDATA', 'LOCALAPPDATA'] : ['HOME', 'XDG_DATA_HOME', 'XDG_CONFIG_HOME']

let key: string | undefined

/** Names the pipe of this user and this engine environment: engines that would behave apart are never shared. */
function pipeKey(): string {
  key ??= pipeKeyFrom(process.env)
  return key
}

export function pipeKeyFrom(env: NodeJS.ProcessEnv): string {
  const shape = createHash('sha256').update(kelmShape(env)).digest('hex').slice(0, 10)
  return (env.VELLORAN_KELM_PIPE_NAME || `${userWord()}-${shape}`).replace(/[^A-Za-z0-9_.-]/g, '_')
}

/** The part of the environment that changes what an engine does. */
function kelmShape(env: NodeJS.ProcessEnv): string {
  return Object.keys(env)
    .filter(name => env[name] && (/^KELM_[A-Z0-9_]*$/.test(name) || KELM_HOMES.includes(name)))
    .sort()
    .map(name => `${name}=${env[name]}`)
    .join('\n')
}

function userWord(): string {
  return (WINDOWS ? userName() : process.getuid?.()?.toString()) || 'user'
}

/** The socket file on macOS and Linux. */
export function socketPath(): string {
  const name = `velloran-kelm-${pipeKey()}.sock`
  const own = process.platform === 'linux' ? process.env.XDG_RUNTIME_DIR : undefined
  return own && isPrivateFolder(own) && isSocketPath(join(own, name)) ? join(own, name) : join(tmpdir(), name)
}

/** Whether there is a place where a pipe can be served: anybody may have put a file there, which nobody else can remove. */
export function hasPipePlace(): boolean {
  if (WINDOWS) return true
  const there = lstatSync(socketPath(), { throwIfNoEntry: false })
  return isSocketPath(socketPath()) && (!there || there.uid === process.getuid?.())
}

/** The system cuts the path of a socket off where it is too long for one. */
function isSocketPath(path: string): boolean {
  return Buffer.byteLength(path) < (process.platform === 'darwin' ? 104 : 108)
}

function isPrivateFolder(folder: string): boolean {
  try {
    const stat = statSync(folder)
    return stat.isDirectory() && stat.uid === process.getuid?.() && (stat.mode & 0o077) === 0
  } catch {
    return false
  }
}

/** The file on Windows with the secret of the serving pipe. */
export function pipeNameFile(): string {
  return join(localDataFolder(), 'velloran', `kelm-pipe-${pipeKey()}.name`)
}

/**
 * Every user of a Windows sees the names of all pipes, and can take that of a process which was killed. So the name
 * itself does not tell the secret, by which the server proves to be this user's.
 */
export function winPipeOf(secret: string): string {
  const name = createHash('sha256').update(secret).digest('hex').slice(0, 32)
  return `\\\\.\\pipe\\velloran-kelm-${pipeKey()}-${name}`
}

export function pipeProof(secret: string, word: string): string {
  return createHmac('sha256', secret).update(word).digest('hex')
}

/** Of the pipe that is served on Windows. Elsewhere the system keeps others from the socket. */
export function pipeSecret(): string | undefined {
  if (!WINDOWS) return undefined
  try {
    return /^[0-9a-f]{32}(?=\s*$)/.exec(readFileSync(pipeNameFile(), 'utf8'))?.[0]
  } catch {
    return undefined
  }
}

/** Where this user's engine pipe is served, or nothing when nobody serves it or the socket is somebody else's. */
export function ownPipe(): string | undefined {
  const secret = pipeSecret()
  if (WINDOWS) return secret && winPipeOf(secret)
  try {
    return lstatSync(socketPath()).uid === process.getuid?.() ? socketPath() : undefined
  } catch {
    return undefined
  }
}

export function resetForTests(): void {
  key = undefined
}
