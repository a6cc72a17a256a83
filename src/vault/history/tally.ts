/** How many saves people and agents made, and when. */
export type Tally = {
  person: number
  agent: number
  split: number
  auto: number
  who: Record<string, number>
  days: Record<string, number>
}
