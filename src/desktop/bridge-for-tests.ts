// The bridge of the tests: it has of everything one.
import type { PageSide } from './page-side.ts'

export function publishBridge(side: PageSide): void {
  side.publish('testAPI', {
    address: side.address,
    look: side.address.startsWith('data:') ? null : side.ask('look'),
    echo: (...values: unknown[]) => side.request('echo', ...values),
    ask: (channel: string, ...values: unknown[]) => side.request(channel, ...values),
    tell: (channel: string, ...values: unknown[]) => side.send(channel, ...values),
    onEvent: (told: (...values: unknown[]) => void) => side.listen('event', (...values) => told(...values)),
    pathOf: (file: File) => side.pathOf(file),
  })
}
