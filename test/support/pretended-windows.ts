import type { RunCommand } from '../../src/base/run-hidden.ts'
import type { TestVornide } from './vornide.ts'

/** What a Windows would answer to the commands of the search client, with the stand-in as its service. */
export type PretendedWindows = {
  /** The program that the service runs; absent when there is no service. */
  registered?: string
  /** Whether the person says yes when asked for administrator rights. */
  allows: boolean
  /** The scripts that ran with those rights. */
  elevated: string[]
  run: RunCommand
}

export function pretendedWindows(vornide: TestVornide, registered?: string): PretendedWindows {
  const windows: PretendedWindows = { registered, allows: true, elevated: [], run }
  const ended = (status: number, out = '') => ({ status, out, errors: '' })
  return windows

  async function run({ program, args }: { program: string; args: string[] }) {
    const name = program.split('\\').at(-1)!
    if (name === 'sc.exe') return service(args[0]!)
    if (name === 'tasklist.exe') return ended(0, vornide.isRunning ? '"VelloranFiles.exe","7"' : 'INFO: No tasks')
    if (name === 'powershell.exe') return powerShell(args.at(-1)!)
    return ended(1)
  }

  async function service(verb: string) {
    if (!windows.registered) return ended(1060, 'FAILED 1060')
    if (verb === 'start' && !vornide.isRunning) await vornide.start()
    if (verb === 'stop') await vornide.kill()
    const state = vornide.isRunning ? '4  RUNNING' : '1  STOPPED'
    const line = `"${windows.registered}" C --pipe --service --cache "C:\\ProgramData\\VelloranFiles\\vornide.cache"`
    return ended(0, verb === 'qc' ? `        BINARY_PATH_NAME   : ${line}\r\n` : `        STATE   : ${state}\r\n`)
  }

  async function powerShell(script: string) {
    const encoded = /'-EncodedCommand','([^']+)'/.exec(script)?.[1]
    if (!encoded) return ended(0)
    if (!windows.allows) return ended(1)
    const inner = Buffer.from(encoded, 'base64').toString('utf16le')
    windows.elevated.push(inner)
    const program = /binPath= '\\"([^"]+)\\"/.exec(inner)?.[1]
    if (program) windows.registered = program
    await vornide.kill()
    await vornide.start()
    return ended(0)
  }
}
