/*
 * Answers the page's requests for media by passing them to the streaming and link card code. A
 * missing path gives null, a missing project or file a refusal, and a failing `streamAddress` is
 * turned into one.
 */
import { refused, refusedBy } from '../base/refused.ts'
import type { mediaChannels } from '../channels/media.ts'
import type { HandlersOf } from '../channels/table.ts'
import { linkPreview } from '../media/link-cards/link-preview.ts'
import { heldOf, mediaAddress, streamAddress } from '../media/streaming/media-address.ts'

export const mediaHandlers = {
  mediaUrl: async path => (path ? mediaAddress(path) : null),
  streamUrl: async (root, file) =>
    root && file ? streamAddress(root, file).catch(refusedBy) : refused('name a project and a file in it'),
  streamHeld: heldOf,
  linkPreview: link => linkPreview(link),
} satisfies HandlersOf<typeof mediaChannels>
