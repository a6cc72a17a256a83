/** Why no entry may name a macOS application here: it will not stay where it runs now. */
export function macAppTransient(program: string): string | null {
  const then = 'drag it to Applications, open it from there, and the engine starts at sign-in'
  if (program.startsWith('/Volumes/')) return `the app is running from its disk image: ${then}`
  if (program.includes('/AppTranslocation/')) {
    return `macOS is running a moved copy of the app (it was opened straight from Downloads): ${then}`
  }
  return null
}
