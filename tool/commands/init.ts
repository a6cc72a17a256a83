import type { Command } from 'commander'
import { firstFew } from '../../src/base/first-few.ts'
import { isInFolder, realPlace } from '../../src/install/path-key.ts'
import { IS_PROJECT } from '../../src/vault/folders/folder-refusal.ts'
import { hasStrangeHistory } from '../../src/vault/folders/strange-history.ts'
import { DOT_IGNORE } from '../../src/vault/never-share/never-share-list.ts'
import { ignoredIn } from '../../src/vault/never-share/never-shared-in.ts'
import { projectsNow } from '../../src/vault/projects/projects-file.ts'
import { advise, answer, shown } from '../answers/answer.ts'
import { unheldWords } from '../answers/unsavable-words.ts'
import { agreed } from '../asked/agreed.ts'
import { makeProject } from '../steps/make-project.ts'

export function init(command: Command): void {
  command
    .argument('[folder]', 'the folder; a new one when it does not exist', '.')
    .option('--name <name>', 'what the project is called; else as its folder')
    .option('-m, --message <text>', 'the message of the first save')
    .option('-y, --yes', 'also a folder that brings a history from elsewhere')
    .addHelpText('after', '\nExample:\n  quarn init plans -m "as I found it"')
    .action(async (folder: string, wish: { name?: string; message?: string; yes?: true }) => {
      if (!(await takesHistory(realPlace(folder), wish.yes))) return
      const made = await makeProject(realPlace(folder), wish)
      answer(made, ({ path, name, number }) => [
        `${shown(name)} is a project now: ${shown(path)}`,
        number ? `its files are in save #${number}` : 'it holds no files yet',
      ])
      if (made.ok) advise([unheldWords(made.unheld), ignoredWords(made.path)])
      else if (made.error.includes(IS_PROJECT)) advise(projectsAt(realPlace(folder)))
    })
}

/** The projects that lie at a folder, around it or in it. */
function projectsAt(folder: string): string[] {
  return projectsNow()
    .projects.filter(({ path }) => isInFolder(folder, path) || isInFolder(path, folder))
    .map(({ name, path }) => `  ${shown(name)}  ${shown(path)}`)
}

/** Folders that look like built ones may hold a person's own work. */
function ignoredWords(root: string): string | undefined {
  const ignored = ignoredIn(root)
  if (ignored.length === 0) return undefined
  return `left out, as ${DOT_IGNORE} there says: ${firstFew(ignored.map(shown), 8)}`
}

/** Whether a folder may become a project with the history that it brings, if any. */
async function takesHistory(folder: string, yes?: true): Promise<boolean> {
  const question = `${shown(folder)} brings a history that was made elsewhere, which this opens: only for somebody you trust`
  return !hasStrangeHistory(folder) || agreed(question, yes)
}
