import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Cloud } from './cloud-context.ts'

/** Where the letters lie that another cloud would send by mail: in its own folder, which only its owner can open. */
export function lettersFolder({ state }: Pick<Cloud, 'state'>): string {
  return join(dirname(state.name), 'letters')
}

let written = 0

export function writeLetter(cloud: Pick<Cloud, 'state'>, to: string, subject: string, text: string): void {
  const folder = lettersFolder(cloud)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const time = new Date().toISOString().replace(/[:.]/g, '-')
  const file = join(folder, `${time}-${String(++written).padStart(4, '0')}.txt`)
  writeFileSync(file, `To: ${to}\nSubject: ${subject}\n\n${text}\n`, { mode: 0o600 })
}
