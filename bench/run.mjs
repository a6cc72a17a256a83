// Runs every measurement in this folder, or those named: `npm run bench -- kelm saving`.
import { readdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'

const folder = dirname(fileURLToPath(import.meta.url))
const all = readdirSync(folder)
  .filter(file => file.endsWith('.mjs') && file !== 'run.mjs')
  .map(file => file.slice(0, -4))
const asked = process.argv.slice(2)
const unknown = asked.filter(name => !all.includes(name))
if (unknown.length) {
  console.error(`no such measurement: ${unknown.join(', ')}; there are ${all.join(', ')}`)
  process.exit(2)
}
for (const name of asked.length ? asked : all) {
  console.log(`\n== ${name}`)
  const { default: measure } = await import(`./${name}.mjs`)
  await measure()
}
