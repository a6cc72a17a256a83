// The answer to an agent's hook where no background service gives it.

import { localHookAnswer } from '../../src/vault/agents/hook-answer.ts'
import type { AnswerHere } from '../../src/vault/agents/run-hook.ts'
import { projectRootOf } from '../../src/vault/projects/project-of-path.ts'
import { startReading } from '../../src/vault/start-reading.ts'
import { pointAtLocalCloud } from '../local-cloud.ts'

export const answerHere: AnswerHere = async event => {
  if (!projectRootOf(event.cwd)) return ''
  process.env.VELLORAN_CLIENT_SURFACE ||= 'cli'
  await pointAtLocalCloud()
  startReading()
  return localHookAnswer(event)
}
