#!/usr/bin/env node
// Files are read and written by so many threads at once. Nobody can change it after the first of them has run.
process.env.UV_THREADPOOL_SIZE ||= String(Math.min(32, Math.max(8, require('node:os').availableParallelism())))
// Newer versions of Node.js keep what they made of the program for the next start.
require('node:module').enableCompileCache?.()
// Not by `import()`: Electron, which does not wait for that, takes no settings once it is ready.
require('../dist/velloran/program/main.js')
