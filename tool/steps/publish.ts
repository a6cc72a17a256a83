import type { PublishIntent } from '../../src/vault/cloud/publish-intent.ts'
import { shareLink } from '../../src/vault/cloud/share-links.ts'
import {
  hostedAccess,
  isRegion,
  placementNames,
  publishToHosted,
  publishToVault,
  regionRefusal,
} from '../../src/vault/index.ts'
import { slugFor, takeAddress } from '../../src/vault/projects/cloud-address.ts'
import { answer, refuse, shown } from '../answers/answer.ts'
import type { Asked } from '../asked/project-named.ts'
import { readAccount } from '../sign-in/key-sign-in.ts'
import { adviseOn } from './refusal-advice.ts'

/** What a person may choose for a project's new cloud copy. */
export type Placing = { team?: string; public?: true; region?: string; as?: string }

/** Makes a project's cloud copy and sends everything there. */
export async function publish(asked: Asked, placing: Placing): Promise<void> {
  const { root, project } = asked
  const intent = await intentOf(placing)
  if (typeof intent === 'string') return refuse(intent)
  const placement = await placementNames(root)
  if (!intent.team && placement?.choose) {
    return refuse(`which team does it go to? Say --team with one of ${placement.choose.map(shown).join(', ')}`)
  }
  if (placing.as) takeAddress(root, placing.as)
  const isPublic = intent.publicLink ?? placement?.publicLink === true
  const published = await (isPublic ? publishToHosted : publishToVault)(root, intent)
  // An address that is this project's already keeps who may open it.
  const access = published.ok ? await hostedAccess(root) : null
  answer(published, () => [
    `${shown(project.name)} is in the cloud now`,
    `${access?.publicLink ? 'anyone' : 'only its team'} can open it with ${shareLink(slugFor(root))}`,
  ])
  adviseOn(published, asked)
}

/** The choices as the cloud takes them, or why they are none. */
export async function intentOf({ team, public: open, region }: Placing): Promise<PublishIntent | string> {
  if (region !== undefined && !isRegion(region)) return regionRefusal(region)
  const asked = team === undefined ? undefined : await teamNamed(team)
  if (typeof asked === 'string') return asked
  return { ...(asked && { team: asked.id }), ...(open && { publicLink: true }), region }
}

async function teamNamed(named: string): Promise<{ id: string } | string> {
  const { teams, message } = (await readAccount('/api/teams')) as {
    teams?: { id: string; name: string }[]
    message?: string
  }
  if (!teams) return `your teams could not be read: ${message ?? 'the cloud did not list them'}`
  const team = teams.find(({ id, name }) => id === named || name.toLowerCase() === named.toLowerCase())
  return team ?? `you are in no team named ${shown(named)}`
}
