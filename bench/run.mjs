// Runs every measurement in this folder, or those named: `npm run bench -- kelm saving`. Some take a size: `large-project=100000`.
import { readdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'

const folder = dirname(fileURLToPath(import.meta.url))
const all = readdirSync(folder)
  .filter(file => file.endsWith('.mjs') && file !== 'run.mjs')
  .map(file => file.slice(0, -4))
const asked = process.argv.slice(2).map(word => word.split('='))
const unknown = asked.map(([name]) => name).filter(name => !all.includes(name))
if (unknown.length) {
  console.error(`no such measurement: ${unknown.join(', ')}; there are ${all.join(', ')}`)
  process.exit(2)
}
for (const [name, size] of asked.length ? asked : all.map(name => [name])) {
  console.log(`\n== ${name}`)
  const { default: measure } = await import(`./${name}.mjs`)
  await measure(size && Number(size))
}
