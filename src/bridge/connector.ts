// The script of the connector's window: three buttons, and nothing else of Velloran.
import { connectorChannels } from '../channels/agents.ts'
import type { PageSide } from '../desktop/page-side.ts'
import { members } from './members.ts'

export function publishBridge(side: PageSide): void {
  side.publish('connectorWindow', members(side, connectorChannels))
}
