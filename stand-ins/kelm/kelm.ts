#!/usr/bin/env node
import { runOnce } from './one-run.ts'
import { serve } from './resident.ts'

const argv = process.argv.slice(2)
if (argv.includes('--stdio')) void serve(argv.includes('--json'))
else void runOnce({ argv, folder: process.cwd(), env: process.env }).then(status => (process.exitCode = status))
