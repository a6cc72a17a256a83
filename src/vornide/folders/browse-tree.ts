import { readdir } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { byLetters } from '../matching/filter-and-sort.ts'

/** A folder on the overview map. */
export type TreeNode = { name: string; path: string; children: TreeNode[] }

const DEEP_FROM = 6
const CANDIDATES = 48
const MOST_COUNTED = 1200

/**
 * A sample of the folders below a root, ring after ring, that stays small however large the disk is: of many folders
 * those with the most folders in them, dealt out fairly among the folders of a ring.
 */
export async function browseTree(root: string, depth = 3, breadth = 8): Promise<TreeNode> {
  const deep = depth > DEEP_FROM
  const mostNodes = deep ? 800 : 520
  const mostChildren = deep ? breadth : 16
  const budget = { left: MOST_COUNTED }

  const top: TreeNode = { name: withoutEnd(root) || root, path: root.endsWith(sep) ? root : root + sep, children: [] }
  let nodes = 1
  let ring = [top]
  for (let at = 1; at <= depth && ring.length > 0 && nodes < mostNodes; at++) {
    const room = Math.min(ringSize(at, { deep, depth, breadth, mostNodes }), mostNodes - nodes)
    const folders = ring.slice(0, room)
    const picked = await Promise.all(folders.map(folder => pickChildren(folder.path, mostChildren, budget)))
    ring = dealOut(folders, picked, room)
    nodes += ring.length
  }
  return top
}

function ringSize(at: number, tree: { deep: boolean; depth: number; breadth: number; mostNodes: number }): number {
  const { breadth } = tree
  if (tree.deep) return Math.max(breadth, Math.floor((tree.mostNodes - breadth) / tree.depth))
  return at === 1 ? breadth : Math.max(3, Math.round(9 * breadth * 0.7 ** (at - 2)))
}

/** One child to each folder in turn, and again, until the room is used or nobody has any left. */
function dealOut(folders: TreeNode[], picked: TreeNode[][], room: number): TreeNode[] {
  const dealt: TreeNode[] = []
  const rounds = Math.max(0, ...picked.map(children => children.length))
  for (let round = 0; round < rounds; round++) {
    for (const [at, folder] of folders.entries()) {
      const child = picked[at]![round]
      if (!child || dealt.length >= room) continue
      folder.children.push(child)
      dealt.push(child)
    }
  }
  return dealt
}

async function pickChildren(folder: string, most: number, budget: { left: number }): Promise<TreeNode[]> {
  const names = await foldersIn(folder)
  const children = names.map(name => ({ name, path: join(folder, name), children: [] }))
  if (children.length <= most || budget.left <= 0) return children.slice(0, most)
  const counted = await Promise.all(
    children.slice(0, CANDIDATES).map(async child => {
      const inside = budget.left-- > 0 ? (await foldersIn(child.path)).length : 0
      return { child, inside }
    }),
  )
  // They are in the order of their names already.
  return counted
    .sort((a, b) => b.inside - a.inside)
    .slice(0, most)
    .map(({ child }) => child)
}

/** By name, without what programs hide. */
async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const folders = entries.filter(entry => entry.isDirectory() && !/^[.$]/.test(entry.name))
  return folders.map(entry => entry.name).sort(byLetters)
}

const withoutEnd = (path: string) => path.replace(/(?<![\\/])[\\/]+$/, '')
