import { viewRulesOf } from '../../history/view-rules-file.ts'
import { compileViewLines, inViewUnder } from '../../rules/view-matcher.ts'

/** Tells which files the copy takes in; its view is read once, when the test is made. */
export function inViewTest(root: string): (path: string) => boolean {
  const rules = compileViewLines(viewRulesOf(root).rules)
  return path => inViewUnder(rules, path)
}
