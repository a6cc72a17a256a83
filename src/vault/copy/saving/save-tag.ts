import { aiTag } from '../../../install/ai-tag.ts'

type NameAgent = (agent: string, session?: string) => string | null | undefined

let nameAgent: NameAgent | undefined

/** Gives the saves made by AI agents their agents' names. */
export function setAgentNames(name: NameAgent): void {
  nameAgent = name
}

/** The metadata by which a save made in this process says whether a person or an agent made it. */
export function saveTag(): Record<string, string> {
  return aiTag(process.env, nameAgent) ?? {}
}

export function resetForTests(): void {
  nameAgent = undefined
}
