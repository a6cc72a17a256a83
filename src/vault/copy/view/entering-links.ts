import { vaultGet } from '../../cloud/vault-requests.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { branchIdOf } from '../../history/position.ts'
import { projectLinks } from '../../projects/links.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { compileView, inViewUnder } from '../../rules/view-matcher.ts'

type WeighedLink = { project?: unknown; via?: unknown; locked?: unknown; bytes?: unknown }

/** What the linked projects weigh that come into view. */
export async function enteringLinksWeight(root: string, oldMeaning: string[], newMeaning: string[]): Promise<number> {
  if (!isPublished(root)) return 0
  const listed = await projectLinks(root)
  const from = compileView(oldMeaning)
  const to = compileView(newMeaning)
  const entering = (listed.ok ? listed.links : []).filter(
    link => !link.locked && !inViewUnder(from, link.path, true) && inViewUnder(to, link.path, true),
  )
  if (entering.length === 0) return 0
  const weights = await linkWeights(root)
  return entering.reduce((sum, link) => sum + (weights.get(link.project.toLowerCase()) ?? 0), 0)
}

/** What each project weighs that the vault's newest save of the copy's branch links to itself and the person may open. */
export async function linkWeights(root: string): Promise<Map<string, number>> {
  const weights = new Map<string, number>()
  const repository = repoIdAt(root)
  const branch = await branchIdOf(root)
  if (!repository || !branch) return weights
  const answer = await vaultGet(repository, `size?links=1&branch=${branch}`)
  if (answer.status !== 200) return weights
  const { links } = JSON.parse(answer.text) as { links?: WeighedLink[] }
  for (const { project, via, locked, bytes } of links ?? [])
    if (typeof project === 'string' && !via && locked !== true)
      weights.set(project.toLowerCase(), typeof bytes === 'number' ? bytes : 0)
  return weights
}
