import { isatty } from 'node:tty'

/** Whether a terminal is left to this command, with which it would end. */
const isAtTerminal = () => [0, 1, 2].some(stream => isatty(stream))

/** Hears what asks a command to end. */
export function whenStopped(stop: (signal: NodeJS.Signals) => void): void {
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, stop)
  if (isAtTerminal()) process.once('SIGHUP', stop)
}

/** Whoever begins a command with `nohup` wants it to outlive their connection. The platform forgets that. */
export function outliveConnection(): void {
  if (!isAtTerminal()) process.on('SIGHUP', () => {})
}
