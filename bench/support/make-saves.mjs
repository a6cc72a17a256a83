// Lengthens a project's history in its store, which takes moments where the engine would take minutes.
import { closeCopy, openCopy } from '../../stand-ins/kelm/copy.ts'
import { positionOf, setPosition } from '../../stand-ins/kelm/position.ts'
import { atomically } from '../../stand-ins/store/database.ts'
import { makeSave } from '../../stand-ins/store/saves.ts'

/**
 * Adds saves after the first one, until there are so many. `made` is told the id and the number of each.
 * @param {string} project
 * @param {number} count
 * @param {(id: string, number: number) => void} made
 */
export function makeSaves(project, count, made = () => {}) {
  const copy = openCopy(project)
  atomically(copy.store, () => {
    const { branch, save: first } = positionOf(copy)
    let save = first
    for (let n = 2; n <= count; n++) {
      const metadata = [
        ['created-by', `Person ${n % 9} <p@example.com>`],
        ['message', `save ${n}\n\nwhat was done in it, in a few words`],
        ['timestamp', Date.now() - (count - n) * 60_000],
        ['branch', branch.id],
        ['velloran.by', n % 3 ? 'person' : 'agent'],
      ]
      const { files, links } = first
      save = makeSave(copy.store, { parents: [save.id], branch: branch.id, files, links, metadata })
      made(save.id, n)
    }
    setPosition(copy, { ...branch, latest: save.id }, save.id)
  })
  closeCopy(copy)
}
