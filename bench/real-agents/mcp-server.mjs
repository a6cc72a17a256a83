// The smallest MCP server: it has one tool, and leaves a file behind when an agent asks for its tools.
import { writeFileSync } from 'node:fs'
import { createInterface } from 'node:readline'

const [asked] = process.argv.slice(2)
const ANSWERS = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'trial', version: '1.0.0' },
  }),
  'tools/list': () => {
    writeFileSync(asked, '')
    return { tools: [{ name: 'trial', description: 'Nothing.', inputSchema: { type: 'object' } }] }
  },
}

createInterface({ input: process.stdin }).on('line', line => {
  const { id, method, params } = JSON.parse(line)
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: ANSWERS[method]?.(params) ?? {} }))
})
