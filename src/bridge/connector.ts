// The script of the connector's window: three buttons, and nothing else of Velloran.
import { connectorChannels } from '../channels/agents.ts'
import { members } from '../channels/table.ts'
import type { PageSide } from '../desktop/page-side.ts'

export function publishBridge(side: PageSide): void {
  side.publish('connectorWindow', members(side, connectorChannels))
}
