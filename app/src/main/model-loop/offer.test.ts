/*
 * Offers 130 functions, two beyond the limit, with descriptions of 2000 characters, and expects
 * the last two to be named to the user.
 */
import { expect, test } from 'vitest'
import { define } from './functions'
import { offerOf } from './offer'

test('a provider is offered no more than it takes, and the user hears what stayed out', () => {
  const functions = Array.from({ length: 130 }, (_, index) => ({
    definition: define(`f${index}`, '说'.repeat(2000), {}),
    run: async () => ({}),
  }))
  const { tools, notice } = offerOf(functions)
  expect([tools.length, tools[0]!.function.description.length]).toEqual([128, 1024])
  expect(notice).toContain('有 2 个没有提供给它（f128、f129）')
  // Exactly 128 still fit.
  expect(offerOf(functions.slice(0, 128)).notice).toBe('')
})
