import type { Facts } from '../desktop/desktop.ts'

/** The line that starts this application, for what Windows starts by itself: menus and keys. */
export function ownCommand({ program, programWords }: Pick<Facts, 'program' | 'programWords'>): string {
  return [program, ...programWords].map(word => `"${word}"`).join(' ')
}
