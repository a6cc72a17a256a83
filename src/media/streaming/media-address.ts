import { existsSync } from 'node:fs'
import { fewAtATime } from '../../base/pause.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { atSaveOf, copyOfPath, signedFileUrl, streamKey } from '../../vault/index.ts'
import { cachedBytes } from './block-cache.ts'
import { contentType } from './media-answer.ts'
import { addressOfStream, fileAddress } from './media-server.ts'
import { checkStream, registerStream, streamId } from './streams.ts'

/** The address at which the page can load a file, be it on this computer or in the cloud alone. */
export async function mediaAddress(path: string): Promise<string | null> {
  try {
    return (!existsSync(path) && (await streamFor(path))) || (await fileAddress(path))
  } catch {
    return null
  }
}

/** The stream of a file that a project has in the cloud: at the save that the path names, else at the current one. */
export async function streamFor(path: string): Promise<string | undefined> {
  const at = atSaveOf(path)
  const place = at ?? copyOfPath(path)
  const stream =
    place &&
    (await streamAddress(place.projectPath, place.rel, at?.revision).catch((error: Error) => refused(error.message)))
  return stream?.ok ? stream.url : undefined
}

export async function streamAddress(
  root: string,
  path: string,
  save?: string,
): Promise<{ ok: true; url: string } | Refused> {
  const named = await streamKey(root, path, save)
  if (!named.ok) return refused(named.error || 'that file cannot be streamed')
  // The copy may move on to another save, and the stream must not.
  const [, of] = named.key.split(':')
  const id = registerStream(named.key, contentType(path), () => signedFileUrl(root, path, of))
  const may = await checkStream(id)
  // What is kept here plays also while the cloud can't be reached.
  if (!may.ok && may.refused) return refused(may.error)
  return { ok: true, url: await addressOfStream(id, path) }
}

/** How much of some files of the current save lies here from earlier looks. */
export async function heldOf(
  root: string,
  paths: string[],
): Promise<Record<string, { held: number; size: number | null }>> {
  const found = await fewAtATime(paths, 16, async path => {
    const named = await streamKey(root, path).catch((error: Error) => refused(error.message))
    return named.ok ? [[path, await cachedBytes(streamId(named.key))] as const] : []
  })
  return Object.fromEntries(found.flat())
}
