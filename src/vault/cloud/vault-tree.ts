import { asFields, asList, jsonOf } from '../../base/json-of.ts'
import { pathInProject } from '../rules/path-in-project.ts'

/** Asks a route of one repository on the vault. */
export type RouteReader = (route: string) => Promise<{ status: number; text: string }>

type TreeNode = { path: string; size: number; kind: unknown }

/** One folder of a save as the vault lists it, all its pages; null when one cannot be read. */
export async function treeLevel(read: RouteReader, save: string, folder: string): Promise<TreeNode[] | null> {
  const nodes: TreeNode[] = []
  for (let page = 0; ; page++) {
    const listed = await treePage(read, save, folder, page)
    if (!listed) return null
    for (const node of listed.nodes) nodes.push(node)
    if (page + 1 >= listed.pages) return nodes
  }
}

export async function treePage(
  read: RouteReader,
  save: string,
  folder: string,
  page: number,
): Promise<{ nodes: TreeNode[]; pages: number } | null> {
  try {
    const { status, text } = await read(`tree?signature=${save}&prefix=${encodeURIComponent(folder)}&page=${page}`)
    const said = jsonOf(text)
    if (status !== 200 || said === null) return null
    const { header, nodes } = asFields(said)
    return { nodes: asList(nodes).flatMap(nodeIn), pages: Number(asFields(header).pages) || 1 }
  } catch {
    return null
  }
}

function nodeIn(value: unknown): TreeNode[] {
  const { path, size, kind } = asFields(value)
  return typeof path === 'string' ? [{ path: pathInProject(path), size: Number(size) || 0, kind }] : []
}
