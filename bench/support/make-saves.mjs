// Lengthens a project's history in its store, which takes moments where the engine would take minutes.
import { closeCopy, openCopy } from '../../stand-ins/kelm/copy.ts'
import { positionOf, setPosition } from '../../stand-ins/kelm/position.ts'
import { atomically } from '../../stand-ins/store/database.ts'
import { makeSave } from '../../stand-ins/store/saves.ts'

/**
 * Adds saves after the first one, until there are so many.
 * @param {string} project
 * @param {number} count
 */
export function makeSaves(project, count) {
  const copy = openCopy(project)
  atomically(copy.store, () => {
    const { branch, save: first } = positionOf(copy)
    let save = first
    for (let n = 2; n <= count; n++) {
      const metadata = [
        ['created-by', `Person ${n % 9} <p@example.com>`],
        ['message', `save ${n}`],
        ['timestamp', String(Date.now() - (count - n) * 60_000)],
        ['branch', branch.id],
      ]
      const { files, links } = first
      save = makeSave(copy.store, { parents: [save.id], branch: branch.id, files, links, metadata })
    }
    setPosition(copy, { ...branch, latest: save.id }, save.id)
  })
  closeCopy(copy)
}
