/** Why a name cannot be given to the engine, or nothing. One that begins with "-" would be read as an option. */
export function branchNameRefusal(name: string): string | undefined {
  return name.startsWith('-') ? `a version's name cannot begin with "-": ${name}` : undefined
}
