export type ProjectExported =
  | { ok: true; file: string; tags: number; threads: number; entries: number; bytes: number }
  | { ok: false; error: string }

/** Writes a hosted project's tags and team-board threads into one JSON file beside the project, or at `out`. */
export async function projectExport(_root: string, _options: { out?: string } = {}): Promise<ProjectExported> {
  throw new Error('not built')
}
