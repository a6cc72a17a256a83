/** What the driver asks of modules above it. Each answer stands until the program has joined its own at start. */
type FromAbove = {
  /** The ids of the projects linked into a copy; a push needs a token that covers them. */
  linkedHere(root: string): Promise<string[]>
  /** Sees to it that a copy has its project's never-share list; answers why it could not. */
  needNeverShare(root: string): Promise<string | null>
  /** Clears what a clone left whose token the vault refused, before it is made again. */
  clearRefusedClone(refused: RefusedClone): Promise<void>
  /** Whether every change of a copy's history made elsewhere is reported to this process. */
  hearsOfEveryMove(root: string): boolean
}

export type RefusedClone = {
  destination: string
  existedBefore: boolean
  repository: string | undefined
  args: readonly string[]
}

const ALONE: FromAbove = {
  linkedHere: async () => [],
  needNeverShare: async () => null,
  clearRefusedClone: async () => {},
  hearsOfEveryMove: () => false,
}

let answers = ALONE

export function fromAbove(): FromAbove {
  return answers
}

export function joinFromAbove(part: Partial<FromAbove>): void {
  answers = { ...answers, ...part }
}

export function resetForTests(): void {
  answers = ALONE
}
