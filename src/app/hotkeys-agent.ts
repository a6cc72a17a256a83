// Holds the keys that a person bound to commands of their own, on Windows, and runs those, also while Velloran is closed.
import { mkdirSync, watch } from 'node:fs'
import { basename } from 'node:path'
import { isMainThread, Worker } from 'node:worker_threads'
import { replaceFile } from '../base/replace-file.ts'
import { loadKoffi } from '../hdr-capture/com.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { identity } from '../install/install-identity.ts'
import { isEnabled, listFile, readAdvancedShortcuts, runAdvancedShortcutNow, statusFile } from './command-shortcuts.ts'
import { type HeldKeys, holdKeys, WM_APP } from './hold-keys.ts'

/** A list is written in several steps. */
const SETTLED_MS = 100
const MAY_WAIT_FOR = 0x100000

if (isMainThread) runAgent()
else holdKeys()

function runAgent(): void {
  if (runsAlready()) return
  const folder = getBaseDataDir()
  mkdirSync(folder, { recursive: true })
  const PostThreadMessageW = loadKoffi()
    .load('user32.dll')
    .func('bool __stdcall PostThreadMessageW(uint32_t thread, uint32_t message, uintptr_t w, intptr_t l)')
  const keys = new Worker(new URL(import.meta.url))
  let thread = 0
  const renew = () => {
    const shortcuts = readAdvancedShortcuts(folder)
    keys.postMessage(shortcuts.map(one => ({ id: one.id, keys: isEnabled(one) ? (one.keys ?? []) : [] })))
    // It stands in a call of Windows, which only Windows' own messages end.
    PostThreadMessageW(thread, WM_APP, 0, 0)
  }
  keys.on('message', (said: HeldKeys) => {
    if ('thread' in said) {
      thread = said.thread
      renew()
    } else if ('held' in said) {
      const status = Object.fromEntries(said.held.map(([id, isHeld]) => [`adv:${id}`, isHeld]))
      replaceFile(statusFile(folder), JSON.stringify(status, null, 2))
    } else {
      const pressed = readAdvancedShortcuts(folder).find(({ id }) => id === said.pressed)
      if (pressed) runAdvancedShortcutNow(pressed)
    }
  })
  let soon: NodeJS.Timeout | undefined
  watch(folder, (_, name) => {
    if (name !== null && name !== basename(listFile(folder))) return
    clearTimeout(soon)
    soon = setTimeout(renew, SETTLED_MS)
  })
}

/** Whether one runs for this person. The mark that we leave goes with this process, however it ends. */
function runsAlready(): boolean {
  const kernel = loadKoffi().load('kernel32.dll')
  const name = `Local\\${identity().hotkeysRunValue}`
  const OpenMutexW = kernel.func('void *__stdcall OpenMutexW(uint32_t rights, bool inherit, const char16_t *name)')
  if (OpenMutexW(MAY_WAIT_FOR, false, name)) return true
  kernel.func('void *__stdcall CreateMutexW(void *rights, bool own, const char16_t *name)')(null, false, name)
  return false
}
