import { parentPort, receiveMessageOnPort } from 'node:worker_threads'
import { loadKoffi } from '../hdr-capture/com.ts'

const [WM_HOTKEY, NO_REPEAT] = [0x312, 0x4000]
/** Posted to the thread that holds the keys, it says that a new list waits there. */
export const WM_APP = 0x8000
/** Windows' record of a message: its kind and what belongs to it. */
const [MESSAGE_BYTES, KIND_AT, VALUE_AT] = [48, 8, 16]

type Combination = { id: string; keys: string[] }
/** What that thread tells: which it is, what it holds, and what was pressed. */
export type HeldKeys = { thread: number } | { held: [id: string, isHeld: boolean][] } | { pressed: string }

/**
 * Holds the combinations of the last list that came. Windows gives each to the thread that asked for it, so this one does
 * nothing but ask and wait. It never answers.
 */
export function holdKeys(): void {
  const [user, kernel] = ['user32.dll', 'kernel32.dll'].map(name => loadKoffi().load(name))
  const ask = user!.func('bool __stdcall RegisterHotKey(void *window, int id, uint32_t with, uint32_t key)')
  const letGo = user!.func('bool __stdcall UnregisterHotKey(void *window, int id)')
  const next = user!.func('int __stdcall GetMessageW(_Out_ uint8_t *message, void *window, uint32_t from, uint32_t to)')
  const look = user!.func(
    'bool __stdcall PeekMessageW(_Out_ uint8_t *message, void *window, uint32_t from, uint32_t to, uint32_t how)',
  )
  const ownThread = kernel!.func('uint32_t __stdcall GetCurrentThreadId()')
  const tell = (said: HeldKeys) => parentPort!.postMessage(said)
  const message = Buffer.alloc(MESSAGE_BYTES)
  // Only a thread that has looked for messages can be sent any.
  look(message, null, 0, 0, 0)
  tell({ thread: ownThread() })
  let list: Combination[] = []
  while (next(message, null, 0, 0) > 0) {
    const kind = message.readUInt32LE(KIND_AT)
    const pressed = kind === WM_HOTKEY ? list[message.readUInt32LE(VALUE_AT) - 1] : undefined
    if (pressed) tell({ pressed: pressed.id })
    const newest = kind === WM_APP ? newestList() : undefined
    if (!newest) continue
    for (const at of list.keys()) letGo(null, at + 1)
    list = newest
    tell({
      held: list.map(({ id, keys }, at) => {
        const code = keyCode(keys)
        return [id, code !== undefined && ask(null, at + 1, code.with | NO_REPEAT, code.key) === true]
      }),
    })
  }
}

function newestList(): Combination[] | undefined {
  let newest: Combination[] | undefined
  for (let one: { message: unknown } | undefined; (one = receiveMessageOnPort(parentPort!)); )
    newest = one.message as Combination[]
  return newest
}

const WITH: Record<string, number> = { alt: 1, ctrl: 2, control: 2, shift: 4, win: 8, meta: 8 }
const NAMED: Record<string, number> = {
  backspace: 8,
  tab: 9,
  enter: 13,
  escape: 27,
  esc: 27,
  space: 32,
  pageup: 33,
  pagedown: 34,
  end: 35,
  home: 36,
  arrowleft: 37,
  arrowup: 38,
  arrowright: 39,
  arrowdown: 40,
  printscreen: 44,
  prtscn: 44,
  insert: 45,
  delete: 46,
}

/** A combination in Windows' numbers; nothing for keys that have none, and for those that one types with. */
export function keyCode(keys: readonly string[]): { with: number; key: number } | undefined {
  const names = keys.map(key => key.toLowerCase())
  const held = names.reduce((sum, name) => sum | (WITH[name] ?? 0), 0)
  const [name = '', ...more] = names.filter(one => !(one in WITH))
  const [, f] = /^f([1-9]|1\d|2[0-4])$/.exec(name) ?? []
  const letter = /^[a-z0-9]$/.test(name) ? name.toUpperCase().charCodeAt(0) : undefined
  const key = f ? 0x6f + Number(f) : (NAMED[name] ?? letter)
  const isTyped = !f && (held & ~WITH.shift!) === 0
  return key === undefined || more.length > 0 || isTyped ? undefined : { with: held, key }
}
