/** A name or path as it stands in a command that a person copies: in quotes unless it is plain. */
export function shellWord(name: string, platform?: NodeJS.Platform): string {
  return /^[A-Za-z0-9_./-]+$/.test(name) ? name : shellQuoted(name, platform)
}

/**
 * The same, always in quotes. Names come from other people, so what a shell would act on inside the quotes is taken
 * from it. On Windows that shell is PowerShell, which ends single quotes at any of the curved ones, too. Elsewhere "!"
 * brings in an earlier command, quotes and all, unless it stands in single quotes.
 */
export function shellQuoted(name: string, platform: NodeJS.Platform = process.platform): string {
  if (platform === 'win32') return `'${name.replace(/['\u2018-\u201b]/g, '$&$&')}'`
  return name.includes('!') ? `'${name.replaceAll("'", "'\\''")}'` : `"${name.replace(/["\\$`]/g, '\\$&')}"`
}
