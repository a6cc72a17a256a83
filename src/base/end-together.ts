import type { ChildProcess } from 'node:child_process'

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const

/**
 * Has a child process hear what asks this one to end, and this one wait for it. Answers how to leave off. On Windows all
 * programs of a terminal hear that themselves, and passing it on would cut the child off.
 */
export function endTogether(
  child: Pick<ChildProcess, 'kill'>,
  heard = () => {},
  platform: NodeJS.Platform = process.platform,
): () => void {
  const pass = (signal: NodeJS.Signals) => {
    heard()
    if (platform !== 'win32') child.kill(signal)
  }
  for (const signal of SIGNALS) process.on(signal, pass)
  return () => {
    for (const signal of SIGNALS) process.off(signal, pass)
  }
}
