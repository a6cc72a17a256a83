/**
 * A name or path as it stands in a command that a person copies: in quotes unless it is plain. Names come from other
 * people, so what a shell would act on inside the quotes is taken from it.
 */
export function shellWord(name: string): string {
  return /^[A-Za-z0-9_./-]+$/.test(name) ? name : `"${name.replace(/["\\$`]/g, '\\$&')}"`
}
