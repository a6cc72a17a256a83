/*
 * Keeps one process answering requests that come as lines of JSON on standard input. Main requests
 * hang on one promise chain, so one starts when the one before has ended; side jobs start at once.
 * An answer closes with a done line that holds its exit status.
 */
import { lineCutter } from '../../src/base/line-cutter.ts'
import { keepThreads } from './disk/look-ahead.ts'
import { writeWhole } from './output/output.ts'
import { runOnce } from './run-once.ts'

type Request = { argv: string[]; cwd?: string; job?: number }

/**
 * Answers one request after the other, each as a process of its own would. Side jobs come while a main request runs,
 * and are answered beside it.
 */
export async function serve(json: boolean): Promise<void> {
  keepThreads()
  writeWhole(1, '{"tagName":"kelmStdioReady","data":{"freshConnections":true,"cwd":true,"jobs":true}}\n')
  let main: Promise<void> = Promise.resolve()
  const lines = lineCutter(text => {
    const request = readRequest(text, json)
    // A line that can't be read has no job either, so it takes its turn in the chain.
    if (request?.job === undefined) main = main.then(() => answer(request))
    else void answer(request)
  })
  for await (const chunk of process.stdin as AsyncIterable<Buffer>) lines.push(chunk)
  process.exit(0)
}

function readRequest(text: string, json: boolean): Request | undefined {
  try {
    const { argv, cwd, job } = JSON.parse(text) as Partial<Request>
    if (!Array.isArray(argv) || !argv.every(word => typeof word === 'string')) return undefined
    // A cwd or job of the wrong type is dropped: job "1" is no integer, so that request becomes a
    // main one.
    return {
      argv: json ? ['--json', ...argv] : argv,
      ...(typeof cwd === 'string' ? { cwd } : {}),
      ...(Number.isSafeInteger(job) ? { job: job as number } : {}),
    }
  } catch {
    return undefined
  }
}

async function answer(request: Request | undefined): Promise<void> {
  const { argv = [], cwd, job } = request ?? {}
  const status = request
    ? await runOnce({ argv, folder: cwd ?? process.cwd(), env: process.env, job, isResident: true })
    : 1
  const mark = job === undefined ? '{' : `{"job":${job},`
  writeWhole(1, `${mark}"tagName":"kelmStdioDone","data":{"status":${status}}}\n`)
}
