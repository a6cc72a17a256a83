/** Why a branch can't have this name; nothing when it can. Others name theirs, too: "-x" would be an option to the engine. */
export function branchNameRefusal(name: string): string | undefined {
  if (name.startsWith('-')) return `a version's name cannot begin with "-": ${name}`
  return name === '' || /[\0-\x1f\x7f]/.test(name) ? `"${name}" cannot be a version's name` : undefined
}

/** The window takes no longer ones: they would not fit beside the project's name. */
export const LONGEST_IN_WINDOW = 60
