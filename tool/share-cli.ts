// The command-line tool `quarn`, as login entries, agents' hooks and the application start it.
import { createRequire } from 'node:module'

createRequire(import.meta.url)('./first.cjs')
