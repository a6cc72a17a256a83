import { type ExecFileException, execFile } from 'node:child_process'
import { startable } from './find-kelm.ts'
import { BROKEN_OFF, type KelmResult, notRun, type ReadyInvocation } from './kelm-result.ts'

const OUTPUT_MOST = 8 * 1024 ** 2

/** Makes a one-shot run as a process of its own. */
export function childRun(invocation: ReadyInvocation, cwd: string, timeoutMs: number): Promise<KelmResult> {
  const { env } = invocation
  const [program, args] = startable(invocation.bin, invocation.args)
  const run = new Promise<KelmResult>(answer => {
    const options = { cwd, env, timeout: timeoutMs, maxBuffer: OUTPUT_MOST, windowsHide: true } as const
    const child = execFile(program, args, options, (error, stdout, stderr) => {
      const out = stdout + stderr
      // An engine that is stopped after its time may still end with status 0.
      if (!error) return answer({ ok: !child.killed, out })
      const last = error.signal && !child.killed ? `${BROKEN_OFF}\n` : ''
      answer({ ok: false, out: withMintError(out + last || notStarted(error), invocation.mintError) })
    })
  })
  // Arguments that no process can be given, too many among them, are refused by throwing.
  return run.catch(notRun)
}

/** Why the program could not be started, which nothing it prints can tell. */
function notStarted(error: ExecFileException & { syscall?: string | undefined }): string {
  return error.syscall?.startsWith('spawn') ? error.message : ''
}

function withMintError(out: string, mintError: string | undefined): string {
  return mintError && /not authenticated/i.test(out) ? `${out}\n(${mintError})\n` : out
}
