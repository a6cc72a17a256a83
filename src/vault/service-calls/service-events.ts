import { request } from 'node:http'
import { fieldsOf } from '../../base/json-of.ts'
import { lineCutter } from '../../base/line-cutter.ts'
import type { ServiceFile } from './ask-service.ts'
import { eventsPath } from './show-in-app.ts'

/** The service says something every 20 s; one that is silent for three times as long is gone. */
const SILENT_MS = 65_000
const ENDED = "the service's stream ended"

/** Hears the service's events until they end; `ended` is told why. The answered function ends them from here. */
export function serviceEvents(
  { port, token }: ServiceFile,
  onEvent: (event: Record<string, unknown>) => void,
  ended: (why: string) => void,
): () => void {
  let why: string | undefined
  const headers = { authorization: `Bearer ${token}` }
  const asked = request({ host: '127.0.0.1', port, path: eventsPath(), headers, agent: false }, answer => {
    if (answer.statusCode !== 200) {
      why = `the service answered ${answer.statusCode}`
      answer.resume()
      return
    }
    const lines = lineCutter(line => onEvent(fieldsOf(line)))
    answer.on('data', chunk => lines.push(chunk))
    answer.on('end', () => (why ??= ENDED))
    answer.on('error', error => (why ??= error.message))
  })
  // Each of its lines counts anew.
  asked.setTimeout(SILENT_MS, () => {
    why = 'the service went quiet'
    asked.destroy()
  })
  asked.on('error', error => (why ??= error.message))
  asked.on('close', () => ended(why ?? ENDED))
  asked.end()
  return () => asked.destroy()
}
