import { expect, test } from 'vitest'
import { agentCommands } from './keep-hotkeys-agent.ts'

test('the paths of the agent and its script stand in quotes that nothing in them ends', () => {
  const { joinLogin, start } = agentCommands('C:\\O’Brien\\$(x) a.exe', 'C:\\a b.js')
  expect(joinLogin.args).toContainEqual(
    expect.stringMatching(/conhost\.exe" --headless "C:\\O’Brien\\\$\(x\) a\.exe" "C:\\a b\.js"$/),
  )
  expect(start.args.at(-1)).toContain('"C:\\O’’Brien\\$(x) a.exe" "C:\\a b.js"\' }')
})
