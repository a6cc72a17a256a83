import { signal } from '@preact/signals'
import { useLayoutEffect, useRef } from 'preact/hooks'
import { type Found, frame, type Save, velloran } from '../bridge.ts'
import { BackButton, Bar } from '../parts/bar.tsx'
import { Icon } from '../parts/icon.tsx'
import { Empty, Unread } from '../parts/note.tsx'
import { Thumb } from '../parts/thumb.tsx'
import { Pick } from '../parts/ways.tsx'
import { folderOf, insideOf, isPicture, nameOf, onDisk } from '../paths.ts'
import { useAnswer } from '../state/answer.ts'
import { openProject } from '../state/open-project.ts'
import { go, leave, project } from '../state/place.ts'
import { current, projects } from '../state/projects.ts'
import { at, timeOf, titleOf } from '../state/time.ts'
import { count, day, nameIn } from '../words.ts'

const text = signal('')
const where = signal('all')
const what = signal('all')

const MOST = 200
const SHOWN = 60
const SAVES_LOOKED_AT = 5000

const KINDS = [
  { way: 'all', label: 'Everything' },
  { way: 'image', label: 'Pictures' },
  { way: 'document', label: 'Texts' },
]

/** Files by their name, tag and content, and saves by what they say. */
export function Search() {
  const field = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => field.current?.select(), [])
  const wanted = text.value.trim()
  const { answer, failed, slow, again } = useAnswer(() => find(wanted), [wanted, where.value, what.value])
  const places = [
    ...(project.value ? [{ way: 'here', label: current.value?.name ?? nameOf(project.value) }] : []),
    { way: 'all', label: 'All projects' },
    { way: 'computer', label: 'This computer' },
  ]
  const { files = [], lines = [], saves = [] } = answer ?? {}
  const pictures = files.filter(({ path }) => isPicture(path))
  const others = files.filter(({ path }) => !isPicture(path))
  const isNothing = !slow && wanted !== '' && answer && files.length + saves.length + lines.length === 0
  return (
    <>
      <Bar>
        <BackButton />
        <h1 class="hide">Search</h1>
        <input
          type="search"
          ref={field}
          class="wanted"
          placeholder="A name, a tag or a save"
          aria-label="Search"
          value={text.value}
          onInput={event => (text.value = event.currentTarget.value)}
          onKeyDown={event => {
            const first = pictures[0] ?? others[0]
            if (event.key === 'Enter' && first) show(first.path)
          }}
        />
        <div class="gap" />
      </Bar>
      <main class="page">
        <div class="in">
          <div class="row picks">
            <Pick name="Where" of={places} chosen={where} />
            <Pick name="What" of={KINDS} chosen={what} />
            <span class="grow" />
            <small role="status">
              {slow
                ? 'Looking'
                : wanted && answer
                  ? `${count(files.length, 'file')}, ${count(saves.length, 'save')}`
                  : ''}
            </small>
          </div>
          {failed && <Unread why={failed} again={again} />}
          {isNothing && (
            <Empty title={`Nothing here is called “${wanted}”.`}>{where.value !== 'computer' && <Wider />}</Empty>
          )}
          {pictures.length > 0 && (
            <ul class="tiles found" aria-label="Pictures">
              {pictures.slice(0, SHOWN).map(row => (
                <li key={row.path}>
                  <button type="button" class="card" title={row.path} onClick={() => show(row.path)}>
                    <span class="shot">
                      <Thumb of={row.path} size={320} />
                    </span>
                    <b class="cut">
                      <Marked text={nameOf(row.path)} />
                    </b>
                    <small class="cut">{whereIs(row.path)}</small>
                  </button>
                </li>
              ))}
            </ul>
          )}
          {others.length > 0 && (
            <section>
              <h2>Files</h2>
              <ul class="lines">
                {others.slice(0, SHOWN).map(row => (
                  <li key={row.path}>
                    <Icon name={row.isDir ? 'folder' : 'text'} />
                    <button type="button" class="name" title={row.path} onClick={() => show(row.path)}>
                      <b>
                        <Marked text={nameOf(row.path)} />
                      </b>{' '}
                      <small>{whereIs(row.path)}</small>
                    </button>
                    <small>{row.modified ? day(row.modified * 1000) : ''}</small>
                  </li>
                ))}
              </ul>
            </section>
          )}
          {lines.length > 0 && (
            <section>
              <h2>In their text</h2>
              <ul class="lines">
                {lines.slice(0, SHOWN).map(({ path, line }) => (
                  <li key={path}>
                    <Icon name="text" />
                    <button type="button" class="name" title={path} onClick={() => show(path)}>
                      <b>{nameOf(path)}</b> <small>{whereIs(path)}</small>
                      <span class="soft cut">
                        <Marked text={line} />
                      </span>
                    </button>
                  </li>
                ))}
              </ul>
            </section>
          )}
          {saves.length > 0 && (
            <section>
              <h2>Saves</h2>
              <ul class="lines">
                {saves.slice(0, SHOWN).map(save => (
                  <li key={save.signature}>
                    <Icon name="save" />
                    <button type="button" class="name" onClick={() => showSave(save)}>
                      <b>
                        <Marked text={titleOf(save) || save.message} />
                      </b>{' '}
                      <small>
                        {current.value?.name}, save {save.version}, {nameIn(save.author)}
                      </small>
                    </button>
                    <small>{day(timeOf(save))}</small>
                  </li>
                ))}
              </ul>
            </section>
          )}
        </div>
      </main>
    </>
  )
}

function Wider() {
  return (
    <button type="button" onClick={() => (where.value = 'computer')}>
      Look everywhere
    </button>
  )
}

type Finds = { files: Found[]; lines: { path: string; line: string }[]; saves: Save[] }

async function find(wanted: string): Promise<Finds> {
  if (wanted === '') return { files: [], lines: [], saves: [] }
  const all = projects.peek()?.projects.map(({ path }) => path) ?? []
  const roots = where.peek() === 'here' ? [project.peek()!] : all
  const isInside = (path: string) =>
    where.peek() === 'computer' || roots.some(root => insideOf(root, path) !== undefined)
  const type = what.peek() === 'all' ? undefined : what.peek()
  const [named, tagged, lines, saves] = await Promise.all([
    namedSo(wanted, type, roots),
    type ? [] : Promise.all(roots.map(root => taggedSo(root, wanted))).then(found => found.flat()),
    type === 'image' ? [] : linesWith(wanted, roots),
    type ? [] : savesWith(wanted),
  ])
  const files = [...tagged, ...named.filter(({ path }) => isInside(path) && !isOwn(path))]
  return { files: [...new Map(files.map(row => [row.path, row])).values()], lines, saves }
}

const isOwn = (path: string) => /[/\\]\.(quarn|velloran|kelm)[/\\]/.test(path)

async function namedSo(wanted: string, type: string | undefined, roots: string[]): Promise<Finds['files']> {
  if (where.peek() === 'computer') return (await velloran.quickSearchTimed(wanted, type, MOST)).rows
  const found = await Promise.all(
    roots.map(root =>
      velloran.quickSearchTimed(wanted, type, MOST, undefined, root).then(
        ({ rows }): Found[] => rows,
        (): Found[] => [],
      ),
    ),
  )
  return found.flat()
}

async function taggedSo(root: string, wanted: string): Promise<Finds['files']> {
  const found = await velloran.vaultTagFilter(root, { any: [wanted] }).catch(() => undefined)
  return found?.ok ? found.answer.files.map(({ path }) => ({ path: onDisk(root, path), isDir: false })) : []
}

/** Texts are only searched where Velloran's own search runs. */
async function linesWith(wanted: string, roots: string[]): Promise<Finds['lines']> {
  if (frame.platform !== 'win32') return []
  const found = await velloran.findInFiles(wanted, { scope: roots, limit: SHOWN }).catch(() => undefined)
  const results = (found?.results ?? []) as { path: string; line?: string; text?: string }[]
  return results.map(({ path, line, text: words }) => ({ path, line: line ?? words ?? '' }))
}

async function savesWith(wanted: string): Promise<Save[]> {
  const root = project.peek()
  if (root === undefined || where.peek() === 'computer') return []
  const { rows } = await velloran.vaultHistoryPage(root, null, SAVES_LOOKED_AT)
  return rows.filter(({ message }) => message.toLowerCase().includes(wanted.toLowerCase()))
}

function whereIs(path: string): string {
  const owner = projects.value?.projects.find(one => insideOf(one.path, path) !== undefined)
  if (!owner) return folderOf(path)
  const folder = folderOf(insideOf(owner.path, path)!)
  return folder === '' ? owner.name : `${owner.name}, ${folder}`
}

function show(path: string): void {
  const owner = projects.value?.projects.find(one => insideOf(one.path, path) !== undefined)
  if (!owner) return void velloran.revealFile(path)
  if (owner.path !== project.value) openProject(owner.path)
  go('changes', { file: insideOf(owner.path, path)! })
}

function showSave(save: Save): void {
  leave()
  go('changes')
  at.value = save
}

/** The text with the words marked that were looked for. */
function Marked({ text: whole }: { text: string }) {
  const wanted = text.value.trim()
  const start = wanted === '' ? -1 : whole.toLowerCase().indexOf(wanted.toLowerCase())
  if (start < 0) return whole
  const end = start + wanted.length
  return (
    <>
      {whole.slice(0, start)}
      <mark>{whole.slice(start, end)}</mark>
      {whole.slice(end)}
    </>
  )
}
