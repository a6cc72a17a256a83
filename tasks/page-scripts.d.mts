/** The scripts to write, each with its full path. `bridges` are files of the repository by the names of their bridges. */
export function pageScripts(
  folder: string,
  bridges: Record<string, string>,
): Promise<Array<{ path: string; contents: Uint8Array }>>
