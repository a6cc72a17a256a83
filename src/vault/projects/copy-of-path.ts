import { resolve, sep } from 'node:path'
import { projectsNow } from './projects-file.ts'

type PlaceInProject = { projectPath: string; rel: string }

/** The registered project that holds an absolute path, and the path inside it; the innermost project when several do. */
export function copyOfPath(path: string, platform: NodeJS.Platform = process.platform): PlaceInProject | null {
  const folded = (text: string) => (platform === 'win32' ? text.toLowerCase() : text)
  const target = resolve(path)
  const holders = projectsNow()
    .projects.map(project => ({ projectPath: project.path, prefix: resolve(project.path) + sep }))
    .filter(({ prefix }) => folded(target).startsWith(folded(prefix)))
    .sort((a, b) => b.prefix.length - a.prefix.length)
  const holder = holders[0]
  if (!holder) return null
  const rel = target.slice(holder.prefix.length).split(sep).join('/')
  return rel === '' ? null : { projectPath: holder.projectPath, rel }
}
