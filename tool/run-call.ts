import { spawn } from 'node:child_process'
import { scriptEnvironment } from '../src/install/run-as-script.ts'
import { startEnvironment } from '../src/install/start-environment.ts'
import { callEnv } from '../src/vault/service/call-environment.ts'
import type { CallResult, ServiceCall } from '../src/vault/service/service-host.ts'
import { THROUGH_SERVICE } from './ask-service.ts'

/** A longer output is better written by the caller's own process. */
const OUTPUT_MOST = 32 * 1024 * 1024
/** An interrupted command ends in order, and at once; one that hangs would do so for ever, with nobody to see it. */
const END_MS = 30_000

/**
 * Runs a command of the tool for another process. It gets a process of its own: no caller's folder, token or settings can
 * reach another's work.
 */
export function runCall({ argv, cwd, env }: ServiceCall, gone: AbortSignal): Promise<CallResult> {
  const surroundings = { ...startEnvironment() }
  for (const name of Object.keys(callEnv(surroundings))) delete surroundings[name]
  const child = spawn(process.execPath, [process.argv[1]!, ...argv], {
    cwd,
    env: scriptEnvironment({ ...surroundings, ...env, [THROUGH_SERVICE]: '' }),
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
  const interrupt = () => {
    child.kill('SIGINT')
    const hangs = setTimeout(() => child.kill('SIGKILL'), END_MS).unref()
    child.once('exit', () => clearTimeout(hangs))
  }
  gone.addEventListener('abort', interrupt, { once: true })
  return new Promise<CallResult>((resolve, reject) => {
    let length = 0
    const said = [child.stdout, child.stderr].map(output => {
      const chunks: Buffer[] = []
      output.on('data', (chunk: Buffer) => {
        chunks.push(chunk)
        length += chunk.length
        if (length <= OUTPUT_MOST) return
        reject(new Error('its output is too long'))
        interrupt()
      })
      return () => Buffer.concat(chunks).toString('utf8')
    })
    child.once('error', reject)
    child.once('close', (code, signal) => {
      if (code === null) reject(new Error(`it was ended (${signal})`))
      else resolve({ code, stdout: said[0]!(), stderr: said[1]!() })
    })
  }).finally(() => gone.removeEventListener('abort', interrupt))
}
