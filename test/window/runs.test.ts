/*
 * Follows an action from the save that sets it off, through the window's question whether it may
 * run, to the save that it makes. The scripts lie in the project under .velloran/actions, so they
 * travel with commits and pushes like other files, and what they produce comes back to the folder
 * with a pull. Both tests share the cloud, the window and Marsh. The second relies on the first
 * having switched the runner off in the window and having run it once from the terminal.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type AtVelloran, openVelloran } from '../support/application.ts'
import { member, startCloud, type TestCloud } from '../support/cloud.ts'
import { writeAt } from '../support/folder-with.ts'
import { atTerminal } from '../support/quarn.ts'

/**
 * A push that touches birds sets this off. The file it writes, count.txt, lies outside that path,
 * so the action's own save does not match the trigger.
 */
const COUNT = `
name: Count of birds
on: { push: { paths: [birds] } }
runs-on: team
needs: { read: [birds], write: [count.txt] }
steps: [{ run: "sh .velloran/actions/count.sh" }]
`

let cloud: TestCloud
let ann: AtVelloran
let marsh = ''

beforeAll(async () => {
  cloud = await startCloud()
  const person = member(cloud, 'Ann')
  marsh = join(person.home, 'Documents', 'Marsh')
  // The action is in the folder before the window opens, so the first save already contains it.
  writeAt(join(marsh, 'birds', 'heron.txt'), '1\n')
  writeAt(join(marsh, '.velloran/actions/count.yml'), COUNT)
  writeAt(join(marsh, '.velloran/actions/count.sh'), 'ls birds | wc -l > count.txt\n')
  ann = await openVelloran(person)
})
afterAll(() => ann.close())

test('what somebody else sets off is shown with its script, and runs on this computer once it is allowed', async () => {
  const { page } = ann
  await ann.keepHistory()
  await page.click('Send 1 save')
  await page.sees('Everything sent')
  await page.press('Ctrl+,')
  await page.click('Actions')
  await page.click('Run them here')
  await ann.answer('Switch this computer on', 'Switch on')
  await expect.poll(() => page.run(`document.querySelector('.scroll [type=checkbox]').checked`)).toBe(true)

  const bob = atTerminal('Bob', cloud.account('Bob').env)
  cloud.share('Marsh', 'bob@example.com', 'write')
  await bob.quarn('clone Marsh --into . --all')
  // The owl in birds sets off the action, while the changed script in the same commit is what Ann
  // has to be shown before she allows anything.
  writeAt(join(bob.home, 'Marsh', 'birds', 'owl.txt'), '1\n')
  writeAt(join(bob.home, 'Marsh', '.velloran/actions/count.sh'), 'ls birds > count.txt\n')
  await bob.quarn('commit Marsh -m owl')
  await bob.quarn('push Marsh --wait')

  await page.press('Ctrl+p')
  await page.sees('Bob set off something that runs once you allow it')
  await page.click('Look')
  // The script as Bob has it, who alone has it so far.
  await page.sees('ls birds > count.txt')
  await page.sees('Bob set it off at save 3')
  // Her own save goes on from his: it is still for her to allow.
  const { quarn } = atTerminal('Ann', ann.env)
  await quarn(`pull ${marsh}`)
  // The wren lies in birds too, so her push sets off the action again, now with the script that
  // she pulled from Bob.
  writeAt(join(marsh, 'birds', 'wren.txt'), '1\n')
  await quarn(`commit ${marsh} -m wren`)
  await quarn(`push ${marsh} --wait`)
  await page.sees('Bob set it off at save 4')
  await page.click('Let it run')
  await ann.answer('Run the action', 'Run')
  await page.sees('it made a save')
  await page.click('What it said')
  await page.sees('staged count.txt')
  await page.press('Escape')
  await page.sees("Ann's action count")

  // A terminal that ran them once, and has ended, leaves nothing on.
  const isOn = () => page.run(`document.querySelector('.scroll [type=checkbox]')?.checked`)
  await page.press('Ctrl+,')
  await page.click('Actions')
  // While the box is not drawn the expression gives undefined, which is neither true nor false, so
  // these polls also wait for the section to appear.
  await expect.poll(isOn).toBe(true)
  await page.click('Run them here')
  await expect.poll(isOn).toBe(false)
  await quarn(`runner start ${marsh} --once --enroll ${cloud.enroll('ann@example.com')}`)
  await page.click('Never saved')
  await page.click('Actions')
  await expect.poll(isOn).toBe(false)
})

test('an action is given what it asks for, and the secret that this computer lacks for it', async () => {
  const { page } = ann
  // The backslash keeps the template literal from filling in the braces itself. The shell receives
  // them and puts the length of the secret there, so the secret's text never reaches printed.txt.
  writeAt(
    join(marsh, '.velloran/actions/print.yml'),
    `
name: Print the guide
on: { manual: { inputs: { paper: { description: What paper, default: A4 } } } }
runs-on: maker
needs: { write: [printed.txt], secrets: [PRINTER_KEY] }
steps: [{ run: 'echo "$QUARN_INPUT_PAPER \${#PRINTER_KEY}" > printed.txt' }]
`,
  )
  const { quarn } = atTerminal('Ann', ann.env)
  await quarn(`commit ${marsh} -m print`)
  await quarn(`push ${marsh} --wait`)
  // Whoever has had it run them from a terminal has agreed already.
  await page.click('Run them here')
  await page.click('Never saved')
  await page.click('Actions')
  await page.sees('Print the guide')
  await page.click('Run it now…')
  // What is typed has to replace the default A4, not join it: the last line of this test expects
  // A5 alone.
  await page.click('[name=paper]', 2)
  await page.type('A5')
  await page.press('Enter')
  await ann.answer('Run the action print', 'Run')
  // Bob's last save is below hers.
  await page.click('Let it run')
  await ann.answer('Run the action print', 'Run')
  await page.sees('the secret PRINTER_KEY is not set')
  // The run is not started a second time after this. Setting the secret has to be enough for it to
  // go on.
  await page.click('Set it…')
  await page.click('[type=password]')
  await page.type('1234')
  await page.press('Enter')
  await ann.answer('Give actions the secret', 'Set it')
  // The result reaches the folder only by a pull, so each try pulls again. Until the file exists
  // the answer is false, and the poll goes on.
  const printed = async () => {
    await quarn(`pull ${marsh}`)
    return existsSync(join(marsh, 'printed.txt')) && readFileSync(join(marsh, 'printed.txt'), 'utf8')
  }
  // A5 is the paper typed above, 4 is the length of 1234, and echo adds the line break.
  await expect.poll(printed).toBe('A5 4\n')
})
