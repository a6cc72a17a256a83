#!/usr/bin/env node
import { serve } from './resident.ts'
import { runOnce } from './run-once.ts'

const argv = process.argv.slice(2)
if (argv.includes('--stdio')) void serve(argv.includes('--json'))
else void runOnce({ argv, folder: process.cwd(), env: process.env }).then(status => (process.exitCode = status))
