import type { Command } from 'commander'
import { currentShareCredential } from '../../src/vault/cloud/credential.ts'
import { shareLink } from '../../src/vault/cloud/share-links.ts'
import { SIGN_IN_FIRST } from '../../src/vault/cloud/vault-requests.ts'
import { hostedAccess, projectPeople, setVisibility } from '../../src/vault/index.ts'
import { slugFor } from '../../src/vault/projects/cloud-address.ts'
import { isPublished, projectOf, projectsNow } from '../../src/vault/projects/projects-file.ts'
import { unlessSilent, vaultReachable } from '../../src/vault/projects/wait-for-cloud.ts'
import { answer, refuseCall } from '../answer.ts'
import { inProject } from '../project-named.ts'

export function visibility(command: Command): void {
  command
    .usage('[project] [public|private]')
    .argument('[words...]')
    .addHelpText('after', '\nExample:\n  quarn visibility plans public    anyone with its link may open it')
    .action((words: string[]) => {
      const wanted = words.find((word, at) => at === words.length - 1 && (word === 'public' || word === 'private'))
      if (!wanted && words.length > 1) return refuseCall('public or private?')
      return inProject(wanted ? words.slice(0, -1) : words, async ({ root }) => {
        const set = wanted ? await setVisibility(root, wanted as 'public' | 'private') : await read(root)
        answer(set, ({ publicLink }) => (publicLink ? openWords(root) : privateWords(root)))
      })
    })
}

async function read(root: string): Promise<{ ok: true; publicLink: boolean } | { ok: false; error: string }> {
  if (!isPublished(root)) return { ok: true, publicLink: projectOf(projectsNow(), root)?.home?.publicLink === true }
  const access = await unlessSilent(root, hostedAccess(root))
  if (access) return { ok: true, ...access }
  if (currentShareCredential() === '') return { ok: false, error: SIGN_IN_FIRST }
  if (!(await vaultReachable(root))) return { ok: false, error: 'the cloud cannot be reached right now' }
  const read = await projectPeople(root)
  return { ok: false, error: read.ok ? 'the cloud does not say who may open it' : read.error }
}

function privateWords(root: string): string {
  if (!isPublished(root)) return 'private: it is on this computer only, and stays private when it is pushed'
  return `private: only its team and whoever it is shared with can take a copy, with \`quarn clone ${shareLink(slugFor(root))} --all\``
}

function openWords(root: string): string {
  if (!isPublished(root)) return 'public from its first push on (`quarn push`)'
  return `public: anyone can open it, with all earlier saves: ${shareLink(slugFor(root))}`
}
