/*
 * Runs a sync while a native handle keeps one of three files from being replaced, and once more
 * after the handle is closed.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject } from '../../../test/support/engine.ts'

test.skipIf(process.platform !== 'win32')(
  'a file that another program holds open stops a move, which is taken back, and nothing that follows',
  async () => {
    const copy = await newProject()
    await copy.save('1', { 'a.txt': '1', 'letter.docx': '1', 'z.txt': '1' })
    await copy.save('2', { 'a.txt': '2', 'letter.docx': '2', 'z.txt': '2' })
    // The held file lies between the two others by name, so '222' shows that neither neighbour was
    // left at the older save.
    const texts = () => ['a.txt', 'letter.docx', 'z.txt'].map(copy.read).join('')
    const letGo = await holdOpen(join(copy.root, 'letter.docx'))
    expect((await copy.run('sync', '1')).status).not.toBe(0)
    expect([texts(), (await copy.run('diff')).out]).toEqual(['222', ''])
    // A save has to work while the file is still held, since a sync that failed must not block the
    // copy.
    await copy.save('3', { 'a.txt': '3' })
    letGo()
    await copy.run('sync', '1')
    expect(texts()).toBe('111')
  },
)

/** As an editor does that lets others read and write a file, and nobody delete or replace it. */
async function holdOpen(file: string): Promise<() => void> {
  const { default: koffi } = await import('koffi')
  const kernel = koffi.load('kernel32.dll')
  const open = kernel.func(
    'void *__stdcall CreateFileW(const char16_t *file, uint32_t access, uint32_t share, void *rights, uint32_t how, uint32_t flags, void *as)',
  )
  const close = kernel.func('bool __stdcall CloseHandle(void *handle)')
  // Sharing 3 is reading (1) plus writing (2); as deleting (4) is left out, Windows refuses to
  // rename or delete the file.
  const [read, shareBoth, existing] = [0x80000000, 3, 3]
  const handle: unknown = open(file, read, shareBoth, null, existing, 0, null)
  return () => close(handle)
}
