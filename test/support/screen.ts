import { type ChildProcess, spawn } from 'node:child_process'
import { closeSync, openSync, readFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from './temp-folder.ts'

/** A screen that nobody looks at, with a picture on it that the test puts there. */
export type TestScreen = {
  /** For `DISPLAY`. */
  name: string
  /** Four bytes for each pixel, blue first. */
  put(pixels: Uint8Array): void
  end(): void
}

export async function testScreen(width: number, height: number): Promise<TestScreen> {
  const folder = tempFolder('screen')
  const words = ['-displayfd', '1', '-screen', '0', `${width}x${height}x24`, '-fbdir', folder, '-nolisten', 'tcp']
  const server: ChildProcess = spawn('Xvfb', words, { stdio: ['ignore', 'pipe', 'ignore'] })
  const number = await new Promise<string>((resolve, reject) => {
    server.once('error', reject)
    server.once('exit', code => reject(new Error(`the screen ended with ${code}`)))
    server.stdout!.once('data', text => resolve(String(text).trim()))
  })
  // Its memory is a file: a head, the colours, and then the rows.
  const memory = join(folder, 'Xvfb_screen0')
  const head = readFileSync(memory).subarray(0, 100)
  const start = head.readUInt32BE(0) + head.readUInt32BE(19 * 4) * 12
  return {
    name: `:${number}`,
    put(pixels) {
      const file = openSync(memory, 'r+')
      writeSync(file, pixels, 0, pixels.length, start)
      closeSync(file)
    },
    end: () => void server.kill(),
  }
}
