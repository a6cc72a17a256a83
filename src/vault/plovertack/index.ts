export { defaultContext, type HarnessContext } from '../../install/agents/agent.ts'
export { readText } from './agent-file.ts'
export { harnessTable } from './agents-as-markdown.ts'
export { canCarry, DEFAULT_CAP, type HookAnswer, shape } from './answer-form.ts'
export { commandLine, filesLookedFor, quoteArg } from './command-line.ts'
export {
  DEFAULT_MARK,
  DEFAULT_TIMEOUT,
  type HookKind,
  type HookOutcome,
  type HookTarget,
  isHarnessId,
  type Marks,
} from './harness.ts'
export { type HookEvent, parseEvent, readStdin } from './hook-event.ts'
export { HARNESSES, type HookOptions, type HookStatus, harnessById, install, remove, status } from './install-hooks.ts'
