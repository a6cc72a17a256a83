// The library of captures: a page and the calendar among many, beside SQLite without a lock, and what 200 kills leave.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findingsOf } from './support/findings.mjs'
import { inFolder } from './support/in-folder.mjs'

export default async function captures(kills = 200) {
  await inFolder(async (folder, compile) => {
    // READING silences console.log before it opens the library and writes its result straight to
    // stdout, so that no line logged by the library gets mixed into the JSON that is read here.
    const { page, plain, days } = findingsOf(await compile(READING), [folder])
    console.log('50 among 100,000 captures, medians:')
    // The plain way does two queries for each page, the rows and a count of the whole table. A
    // limit of 51 fetches one row more than the page shows.
    console.log(
      `  a page    ${page.toFixed(2)} ms, in plain SQLite ${plain.toFixed(2)} ms: ${(page / plain).toFixed(1)} times (aim: 3)`,
    )
    console.log(`  calendar  ${days.toFixed(1)} ms for a year, in which the process does nothing else`)

    // Two programs are built: this one, whose path is handed on to captureKills, and the loop
    // below, which is a module that runs in this very process.
    const storing = await compile(`import './test/support/storing-captures.ts'`)
    const loop = await compile(`export { captureKills } from './test/support/capture-kills.ts'`)
    // import() takes a URL, so a bare path with a drive letter or a character such as # or % would
    // be misread.
    const { captureKills } = await import(pathToFileURL(loop).href)
    // A folder of its own, because READING has already put its library and plain.db into the outer
    // one.
    const killed = join(folder, 'killed')
    mkdirSync(killed)
    // This function does no check of its own on what the kills left. The line below is printed
    // once captureKills resolves, and a rejection ends the benchmark before it.
    const steps = await captureKills(storing, killed, kills)
    console.log(`killed ${kills} times at work: none of ${steps} steps that were told is lost`)
  })
}

/**
 * Captures lie 300,000 ms apart, so 100,000 of them reach back 30,000,000,000 ms, about 347 days.
 * Cursors are drawn from just that span, and the 365 days of the calendar cover it whole. The
 * plain table is built from the library's own schema, without the names that begin with sqlite_,
 * which SQLite keeps for itself. Its insert names no columns, so the 14 question marks must equal
 * the number of columns in `captures`: a column more or less makes it fail. In each round the
 * three ways get the same cursor.
 */
const READING = `
  import { join } from 'node:path'
  import { median } from './bench/support/median.mjs'
  import { openSqlite } from './src/base/sqlite.ts'
  import { getCaptureDateMarkers, insertCapture, paginateCaptures } from './src/captures/captures.ts'
  import { getDb, openVault, setVaultDirForTests } from './src/captures/database.ts'
  import { holdKey } from './src/captures/library-key.ts'
  console.log = () => {}
  setVaultDirForTests(process.argv[2])
  holdKey(Buffer.alloc(32, 1))
  openVault()
  const now = Date.now()
  getDb().transaction(() => {
    for (let n = 0; n < 100_000; n++) {
      const fields = { type: ['pick', 'snap', 'snip'][n % 3], createdAt: now - n * 300_000, thumbnail: Buffer.alloc(2000, n) }
      insertCapture('capture-' + n, fields)
    }
  })()
  // The same tables and captures, unlocked.
  const plain = openSqlite(join(process.argv[2], 'plain.db'))
  plain.pragma('journal_mode = wal')
  const tables = getDb().prepare("select sql from sqlite_master where sql is not null and name not like 'sqlite_%'").pluck().all()
  plain.exec(tables.join(';'))
  const insert = plain.prepare('insert into captures values (' + Array(14).fill('?') + ')')
  plain.transaction(() => {
    for (const row of getDb().prepare('select * from captures').raw().iterate()) insert.run(row)
  })()
  const rows = 'select * from captures where created_at < ? order by created_at desc limit 51'
  const ways = {
    page: cursor => paginateCaptures({ cursor, limit: 50 }),
    plain: cursor => [plain.prepare(rows).all(cursor), plain.prepare('select count(*) from captures').all()],
    days: () => getCaptureDateMarkers(now - 365 * 86_400_000, now + 1),
  }
  const times = { page: [], plain: [], days: [] }
  for (let round = 0; round < 300; round++) {
    const cursor = now - Math.random() * 30_000_000_000
    for (const [name, way] of Object.entries(ways)) {
      const start = performance.now()
      way(cursor)
      times[name].push(performance.now() - start)
    }
  }
  const medians = Object.entries(times).map(([name, list]) => [name, median(list)])
  process.stdout.write(JSON.stringify(Object.fromEntries(medians)))`
