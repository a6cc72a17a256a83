import { expect, test } from 'vitest'
import { agentCommands } from './hotkeys-agent.ts'

test('the path of the agent stands in quotes that nothing in it ends', () => {
  const { joinLogin, start } = agentCommands('C:\\O’Brien\\$(x) a.exe')
  expect(joinLogin.args).toContain('"C:\\O’Brien\\$(x) a.exe"')
  expect(start.args.at(-1)).toContain(`CommandLine = '"C:\\O’’Brien\\$(x) a.exe"' }`)
})
