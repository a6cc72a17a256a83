import type { Cloned, CloneOptions } from './clone.ts'

/** Receives the project behind a link into a folder; none named means the managed root. */
export function addFromLink(_link: string, _parent?: string, _options?: CloneOptions): Promise<Cloned> {
  throw new Error('not built yet')
}
