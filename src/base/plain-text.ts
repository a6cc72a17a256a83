const ESCAPES = new RegExp(
  [
    '\\x1b\\[[0-?]*[ -/]*[@-~]', // control sequences: colours, cursor moves
    '\\x1b\\][^]*?(?:\\x07|\\x1b\\\\)', // operating-system commands: window titles, links
    '\\x1b[PX^_][^]*?\\x1b\\\\', // device control, start-of-string, privacy and application strings
    '\\x1b[^]?', // any other escape with the character after it
  ].join('|'),
  'g',
)
const CONTROLS = /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069]/g

/** Text from other people, machines or programs, made safe to show: no terminal escapes, control or direction characters. */
export function plainText(value: unknown): string {
  if (typeof value !== 'string') return ''
  return value.replaceAll('\r\n', '\n').replace(ESCAPES, '').replace(CONTROLS, '')
}

/** The same value with every text in it made plain; keys, numbers and the shape stay. */
export function plainDeep<T>(value: T): T {
  if (typeof value === 'string') return plainText(value) as T
  if (Array.isArray(value)) return value.map(plainDeep) as T
  if (value === null || typeof value !== 'object') return value
  // A key "__proto__" stays a plain key this way.
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, plainDeep(inner)])) as T
}
