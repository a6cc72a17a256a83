/** A name or path as it stands in a command that a person copies: in quotes unless it is plain. */
export function shellWord(name: string, platform: NodeJS.Platform = process.platform): string {
  const plain = platform === 'win32' ? /^[A-Za-z0-9_./:\\-]+$/ : /^[A-Za-z0-9_./-]+$/
  return plain.test(name) ? name : shellQuoted(name, platform)
}

/**
 * The same, always in quotes. Names come from other people, so what a shell would act on inside the quotes is taken
 * from it. On Windows that goes for both shells: PowerShell, which takes curved quotes for straight ones, and cmd, which
 * puts a value in place of a name between two "%". Elsewhere "!" brings in an earlier command, quotes and all, unless it
 * stands in single quotes.
 */
export function shellQuoted(name: string, platform: NodeJS.Platform = process.platform): string {
  if (platform === 'win32') {
    const text = name.replace(/[$`\u201c-\u201e]/g, '`$&').replaceAll('"', '""')
    return `"${text.replace(/%(?=.*%)/g, '$([char]37)')}"`
  }
  return name.includes('!') ? `'${name.replaceAll("'", "'\\''")}'` : `"${name.replace(/["\\$`]/g, '\\$&')}"`
}
