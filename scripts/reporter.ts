import { relative } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import type { Reporter, TestModule } from 'vitest/node'
import { root } from './tools.ts'

type Fault = { message?: string; diff?: string; stack?: string; stacks?: readonly { file: string; line: number }[] }

/** A test run in short: each fault with its place, then "N passed, N failed". */
export default class ShortReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], unhandled: readonly Fault[]): void {
    let passed = 0
    let failed = 0
    const fail = (name: string, faults: readonly Fault[]) => {
      failed++
      console.log(`✗ ${name}`)
      for (const { message = '', diff, stack = '', stacks } of faults) {
        const place = stacks?.find(({ file }) => file.startsWith(root) && !file.includes('node_modules'))
        const text = stripVTControlCharacters([message.trim(), diff ?? ''].join('\n')).trim()
        const lines = text.split('\n').slice(0, 20)
        if (place) lines.push(`at ${relative(root, place.file)}:${place.line}`)
        // what fails after its test has ended says its place in words alone
        else
          lines.push(
            ...stack
              .split('\n')
              .filter(line => /^\s+at .*\/(src|scripts|e2e)\//.test(line))
              .slice(0, 3),
          )
        console.log(lines.map(line => `    ${line}`).join('\n'))
      }
    }
    for (const module of modules) {
      const file = relative(root, module.moduleId)
      for (const test of module.children.allTests()) {
        const { state, errors = [] } = test.result()
        if (state === 'passed') passed++
        if (state === 'failed') fail(`${file} > ${test.fullName}`, errors)
      }
      // a file that doesn't load, and what fails before or after its tests
      for (const part of [module, ...module.children.allSuites()])
        if (part.errors().length)
          fail(part === module ? file : `${file} > ${(part as { fullName: string }).fullName}`, part.errors())
    }
    if (unhandled.length) fail('outside all tests', unhandled)
    console.log(`${passed} passed, ${failed} failed`)
  }
}
