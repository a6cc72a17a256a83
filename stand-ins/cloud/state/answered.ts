import type { CloudState } from './cloud-state.ts'

/** The answer once given to a call of a project's tags or a team's board: the same call sent again gets it again. */
export function answerOf(state: CloudState, scope: string, op: string): unknown {
  const answer = state.prepare('SELECT answer FROM answered WHERE scope = ? AND op = ?').pluck().get(scope, op)
  return answer === undefined ? undefined : JSON.parse(answer as string)
}

export function keepAnswer(state: CloudState, scope: string, op: string, answer: unknown): void {
  state.prepare('INSERT INTO answered (scope, op, answer) VALUES (?, ?, ?)').run(scope, op, JSON.stringify(answer))
}
