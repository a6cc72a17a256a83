import { watch } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from '../base/files-and-folders.ts'
import { readableText } from '../base/readable-text.ts'

/** A build writes its files one after the other. */
const BUILT_MS = 1000

/** For whoever develops the application: has it start again once what it runs was built anew, and is another. */
export function restartWhenRebuilt(applicationFolder: string, restart: () => void, settledMs = BUILT_MS): void {
  const [program, pageScripts] = ['velloran/program', 'page-scripts'].map(name => join(applicationFolder, 'dist', name))
  // The program's parts are named after their content, so that its first file tells of all.
  const now = () => {
    const files = [join(program!, 'main.js'), ...entriesOf(pageScripts!).map(({ name }) => join(pageScripts!, name))]
    return files.map(file => readableText(file)).join('\n')
  }
  const begun = now()
  let timer: NodeJS.Timeout | undefined
  const look = () => {
    if (now() !== begun) restart()
  }
  for (const folder of [program!, pageScripts!]) {
    watch(folder, { persistent: false }, () => {
      clearTimeout(timer)
      timer = setTimeout(look, settledMs).unref()
    })
  }
}
