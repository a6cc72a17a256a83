import { randomUUID } from 'node:crypto'
import { isStaleAnswer } from '../cloud/ask-with-token.ts'
import type { Doorbell } from '../cloud/bell-connection.ts'
import { forgetVaultJwt, vaultJwt } from '../cloud/vault-tokens.ts'
import { tagAnswersOf, tagIO } from '../tags/tag-link.ts'
import type { BatchFailure, TagAnswer, TagCall, TagIO } from '../tags/tag-records.ts'
import type { ServiceProject } from './service-host.ts'

/** How many batches of tag calls went out on either way. */
type Sends = { socket: number; http: number }

const sends = new Map<string, Sends>()

export function sendsOf(repository: string): Sends {
  let counted = sends.get(repository)
  if (!counted) sends.set(repository, (counted = { socket: 0, http: 0 }))
  return counted
}

/** A project's tags on the vault, whose changes go over its open socket: that answers sooner than a request. */
export function socketTagIO({ path, repository }: ServiceProject, socket: () => Doorbell | undefined): TagIO {
  const io = tagIO(path, repository)
  return {
    ...io,
    async postTagCalls(calls) {
      const answers = await postOnSocket(repository, socket(), calls)
      if (answers) {
        sendsOf(repository).socket++
        return answers
      }
      sendsOf(repository).http++
      return io.postTagCalls(calls)
    },
  }
}

async function postOnSocket(
  repository: string,
  socket: Doorbell | undefined,
  calls: TagCall[],
): Promise<TagAnswer[] | BatchFailure | null> {
  const token = socket?.open ? await vaultJwt(repository).catch(() => null) : null
  const answer = token === null ? null : await socket!.ask({ v: 1, kind: 'tags', id: randomUUID(), token, calls })
  if (!answer) return null
  const { status, body } = answer
  if (!isStaleAnswer(status, JSON.stringify(body))) return tagAnswersOf(status, body)
  forgetVaultJwt(repository)
  return null
}
