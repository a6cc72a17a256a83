// What AI agents run at each event. It asks the background service; only without one does it load more than itself.
import { join } from 'node:path'
import { type AnswerHere, hookOutput } from '../../src/vault/agents/run-hook.ts'
import { isHarnessId } from '../../src/vault/plovertack/harness.ts'
import { readStdin } from '../../src/vault/plovertack/hook-event.ts'
import { hookDeadline } from '../../src/vault/plovertack/hook-time-limits.ts'
import { wordsAsked } from '../command-list.ts'
import { withQuarnInFull } from '../quarn-in-full.ts'
import type * as HookHere from './hook-here.ts'

const [, client = '', event = ''] = wordsAsked()

const answerHere: AnswerHere = event => {
  const here: typeof HookHere = require(join(__dirname, 'hook-here.cjs'))
  return here.answerHere(event)
}

async function answerHook(): Promise<void> {
  // An agent goes on without us rather than wait any longer, or hear of a failure of ours.
  const left = hookDeadline(client, event) - process.uptime() * 1000
  setTimeout(() => process.exit(), left)
  const told = await hookOutput(client, event, await readStdin(), answerHere)
  // Mostly there is nothing to tell, and then no output to open.
  if (told === '') process.exit()
  process.stdout.write(withQuarnInFull(told), () => process.exit())
}

// An agent that only a newer build of ours knows is not to be bothered.
if (isHarnessId(client)) void answerHook()
else if (!client || client.startsWith('-'))
  console.error('AI agents run this command when something happens in them: `quarn hooks` tells which.')
