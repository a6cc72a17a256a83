/** Whether a file's first bytes read as a private key; "unread" when they can't be read. */
export function keyHeadAt(_root: string, _path: string): 'key' | 'not' | 'unread' {
  throw new Error('not built')
}
