// A small search service in place of Vornide: `vornide FOLDER --pipe ADDRESS --data FOLDER`. A program that starts it
// with a channel is told each line that comes in, and can force what the service does (see switches.ts).
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { readFolder } from './folder-index.ts'
import { keptState } from './kept-state.ts'
import { serve } from './serve.ts'
import { setSwitches } from './switches.ts'

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: { pipe: { type: 'string' }, data: { type: 'string' } },
})
const [folder] = positionals
if (!folder || !values.pipe || !values.data) {
  console.error('usage: vornide FOLDER --pipe ADDRESS --data FOLDER')
  process.exit(2)
}

const service = { index: readFolder(resolve(folder)), kept: keptState(values.data) }
await serve(values.pipe, service, (connection, line) => process.send?.({ connection, line }))
process.on('message', switches => {
  setSwitches(switches)
  process.send?.('forced')
})
process.on('disconnect', () => process.exit())
process.send?.('listening')
