import { DOTS_AT_END } from './text-ends.ts'

/**
 * A name as the system that is least strict about names finds it: Windows passes over dots and blanks at the end and all
 * that follows a colon, macOS over letters that show nothing, and both over the difference of capitals.
 */
export function foundName(name: string): string {
  return name
    .replaceAll(/\p{Default_Ignorable_Code_Point}/gu, '')
    .replace(/:.*$/s, '')
    .replace(DOTS_AT_END, '')
    .toLowerCase()
}
