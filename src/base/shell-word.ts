/**
 * A name or path as it stands in a command that a person copies: in quotes unless it is plain. Names come from other
 * people, so what a shell would act on inside the quotes is taken from it. On Windows that shell is PowerShell, which
 * ends single quotes at any of the curved ones, too. Elsewhere "!" brings in an earlier command, quotes and all, unless
 * it stands in single quotes.
 */
export function shellWord(name: string, platform: NodeJS.Platform = process.platform): string {
  if (/^[A-Za-z0-9_./-]+$/.test(name)) return name
  if (platform === 'win32') return `'${name.replace(/['\u2018-\u201b]/g, '$&$&')}'`
  return name.includes('!') ? `'${name.replaceAll("'", "'\\''")}'` : `"${name.replace(/["\\$`]/g, '\\$&')}"`
}
