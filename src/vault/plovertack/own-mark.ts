import { isHarnessId } from './harness-traits.ts'

/** By what our own entries are known again: a word in each command line, a part of each address. */
export type Marks = { mark: string; urlMark?: string }

export const DEFAULT_MARK = '--plovertack'

const MARK = /^--[A-Za-z0-9][A-Za-z0-9_-]{4,}$/
const TOO_COMMON = new Set(['--true', '--false', '--hooks', '--command'])

/** The mark itself. Throws for one that other people's entries could hold too. */
export function checkMark(mark: string): string {
  if (MARK.test(mark) && !TOO_COMMON.has(mark.toLowerCase())) return mark
  throw new Error(
    `plovertack: "${mark}" cannot be a mark: use -- and a word of five or more letters, digits, dashes or underscores that names your tool, like --mytool-hook`,
  )
}

export function markOf(target: { mark?: string }): string {
  return target.mark ?? DEFAULT_MARK
}

/** The name of files, groups and folders that are wholly ours. */
export function markName(mark: string): string {
  return mark.replace(/^-+/, '').replace(/[^A-Za-z0-9_-]/g, '-') || 'plovertack'
}

/** Whether the text holds the mark as a word of its own. */
export function holds(text: string, mark: string): boolean {
  const word = /[A-Za-z0-9_-]/
  for (let at = text.indexOf(mark); at >= 0; at = text.indexOf(mark, at + 1))
    if (!word.test(text[at - 1] ?? '') && !word.test(text[at + mark.length] ?? '')) return true
  return false
}

/** Whether the text holds an address of ours, which ends with a key, the agent and its event. Others' may begin as ours do. */
export function holdsAddress(text: string, urlMark: string): boolean {
  const addresses = text.match(/http:\/\/127\.0\.0\.1:\d+\/[^"\s]*/g) ?? []
  return addresses.some(address => {
    const { pathname } = new URL(address)
    const [, agent = '', event, ...more] = pathname.slice(urlMark.length).split('/')
    return pathname.startsWith(urlMark) && isHarnessId(agent) && !!event && more.length === 0
  })
}
