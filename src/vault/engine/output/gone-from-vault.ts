/** What the engine prints, in one form or another, when a project's cloud copy is gone. */
const GONE_PATTERNS = [
  /Failed to load repository metadata/i,
  /Remote branch does not exist/i,
  /No remote configured/i,
  /failed to load current latest state: Not found/i,
  /Branch \S+ already exists, use switch instead/i,
  /Address not found:\s*[0-9a-f]{32,64}-0{8,}/i,
  /Not found[\s\S]{0,240}Failed to list repositories/i,
  /not authorized for this repository \((?:this project was deleted|this project is not in the cloud|no project in the cloud|repository has no ownership record)/i,
  /cannot create this repository \(this project was deleted/i,
  /this project was deleted from the cloud/i,
  /this project is not in the cloud/i,
]

const TAKEN_DOWN = /taken down under our content policy/i
const MAIN_REFUSED = /main is protected on this project|main takes a save only once its required actions/i

/** The sentence in an output that says the project was taken down, or null. */
export function takenDownWords(output: string): string | null {
  const sentence = output.split(/[\r\n"]/).find(stretch => TAKEN_DOWN.test(stretch))
  return sentence?.trim() ?? null
}

/** Whether an output says that the cloud copy is gone. */
export function remoteGoneWords(output: string): boolean {
  if (output === '' || TAKEN_DOWN.test(output) || MAIN_REFUSED.test(output)) return false
  return GONE_PATTERNS.some(pattern => pattern.test(output))
}
