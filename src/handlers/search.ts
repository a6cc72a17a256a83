import type { searchChannels } from '../channels/search.ts'
import type { HandlersOf } from '../channels/table.ts'
import { quickSearch } from '../vornide/quick-search.ts'

export const searchHandlers = {
  quickSearch,
} satisfies Partial<HandlersOf<typeof searchChannels>>
