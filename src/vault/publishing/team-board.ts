/** A thread of a team's board, as the board lists it. */
export type BoardThread = { tk: string; level: 'team' | 'project' | 'folder' | 'file'; key: string; label?: string }

export type BoardAnswer = { status: number; json: unknown; text: string }

/** What an export reads of the team boards. */
export type TeamBoards = {
  /** The team whose board a hosted project is on. */
  boardAt(project: { root: string; id: string }): Promise<{ team: string } | { error: string }>
  boardListAll(team: string): Promise<{ ok: true; threads: BoardThread[] } | { ok: false; error: string }>
  boardFetch(team: string, request: { method: 'GET'; query: URLSearchParams }): Promise<BoardAnswer>
  /** The words of an answer that refuses. */
  threadError(answer: BoardAnswer): string
}

let joined: TeamBoards | undefined

/** The team boards; none where this program has no part that reads them. */
export function teamBoards(): TeamBoards | undefined {
  return joined
}

export function joinTeamBoards(boards: TeamBoards): void {
  joined = boards
}

export function resetForTests(): void {
  joined = undefined
}
