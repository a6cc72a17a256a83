import { expect, test } from 'vitest'
import type { RunClaim } from './run-claim.ts'
import { steeringSecret, stepEnvironment } from './step-environment.ts'

test('steps see what programs need, their secrets and their run, and nothing else of this machine', () => {
  const claim = {
    run: 3,
    secrets: { API_TOKEN: 'x', PATH: '/theirs' },
    ask: {
      action: 'build',
      branch: 'b1',
      branch_name: 'main',
      save: 'f'.repeat(64),
      number: 7,
      inputs: { 'build-mode': 1, build_mode: 'fast' },
    },
  } as unknown as RunClaim
  const machine = { Path: 'a', PATH: 'b', HOME: '/home/ann', VELLORAN_TOKEN: 'key', AWS_SECRET: 'key', LANG: '' }
  expect(stepEnvironment(claim, ['a.txt', 'b c.txt'], '/tmp/out', machine)).toEqual({
    Path: 'a',
    PATH: '/theirs',
    HOME: '/home/ann',
    API_TOKEN: 'x',
    QUARN_ACTION: 'build',
    QUARN_RUN: '3',
    QUARN_BRANCH: 'main',
    QUARN_SAVE: 'f'.repeat(64),
    QUARN_SAVE_NUMBER: '7',
    QUARN_OUTPUT: '/tmp/out',
    QUARN_CHANGED: 'a.txt\nb c.txt',
    QUARN_TRIGGER: 'push',
    CI: 'true',
    QUARN_INPUT_BUILD_MODE: 'fast',
  })
})

test.each([
  ['BASH_ENV', true],
  ['LD_PRELOAD', true],
  ['PATH', true],
  ['NODE_OPTIONS', true],
  ['MAKEFLAGS', true],
  ['TAR_OPTIONS', true],
  ['RUBYOPT', true],
  ['APP_CONFIG', false],
  ['NPM_CONFIG_SCRIPT_SHELL', true],
  ['NPM_CONFIG__AUTH', false],
  ['NODE_AUTH_TOKEN', false],
  ['GIT_TOKEN', false],
  ['USERNAME', false],
])('a secret named %s changes what steps start: %s', (name, steers) => {
  expect(steeringSecret({ secrets: { API_TOKEN: 'x', [name]: 'y' } })).toBe(steers ? name : undefined)
})
