export type VisibilitySet =
  { ok: true; publicLink: boolean; changed?: true } | { ok: false; error: string; code?: string }

/** Switches a project between private and public, on the cloud or for when it is published. */
export function setVisibility(_folder: string, _visibility: 'public' | 'private'): Promise<VisibilitySet> {
  throw new Error('not built yet')
}
