import type { Clipboard } from '../desktop.ts'
import type { Session } from './protocol.ts'

/** Written by a page of ours, which the browser lets do so. */
export function pageClipboard(page: () => Promise<Session>, log: (line: string) => void = () => {}): Clipboard {
  const write = async (expression: string): Promise<void> => {
    const session = await page()
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    await session.run(expression)
  }
  const tried = (expression: string) => write(expression).catch(error => log(`[clipboard] not written: ${error}`))
  return {
    writeText: text => void tried(`navigator.clipboard.writeText(${JSON.stringify(text)})`),
    writePicture(picture) {
      const png = Buffer.from(picture.png()).toString('base64')
      const blob = `new Blob([Uint8Array.fromBase64('${png}')], { type: 'image/png' })`
      void tried(`navigator.clipboard.write([new ClipboardItem({ 'image/png': ${blob} })])`)
    },
  }
}
