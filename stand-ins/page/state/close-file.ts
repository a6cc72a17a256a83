import { choose, file, go, isOpened } from './place.ts'
import { toNow } from './time-line.ts'

/** Goes back from the chosen file to where it was chosen. */
export function closeFile(): void {
  if (isOpened.peek()) {
    toNow()
    go('files', { file: file.peek()! })
  } else choose(undefined)
}
