import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** What a test file changes of its process, or leaves running beside it, so that the next one in there would meet it. */
const LEAVES =
  /\bvi\.(mock|doMock|hoisted|stub|resetModules|useFakeTimers)|\bprocess\.(env|chdir|on|umask|exit|platform|argv|title)|defineProperty\(process|\b(become|member)\(|test\/support\/(?!temp-folder|folder-with|small-disk|zip)/

/**
 * The test files in these folders: those that need a process of their own, and those that can share one. To start one and
 * load the sources takes longer than most of them run.
 */
export function whoShares(house, folders) {
  const files = folders.flatMap(folder =>
    readdirSync(join(house, folder), { recursive: true })
      .map(name => `${folder}/${name.replaceAll('\\', '/')}`)
      .filter(file => file.endsWith('.test.ts') && !file.includes('/node_modules/')),
  )
  const shares = file => !file.startsWith('test/') && !LEAVES.test(readFileSync(join(house, file), 'utf8'))
  return { alone: files.filter(file => !shares(file)), together: files.filter(shares) }
}
