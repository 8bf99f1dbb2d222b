/*
 * Checks how stored events are grouped into blocks: adjacent deltas of one kind become one text,
 * and whatever comes between them starts another.
 */
import { expect, test } from 'vitest'
import { eventBlocks } from './events-block'

const piece = (type: string, text: string) => ({ type: 'assistant/chunk', data: { chunk: { type, text } }, time: 1 })
const call = { type: 'tool/call', data: { name: 'save_file' }, time: 1 }

test('streamed pieces are joined as far as nothing comes between them', () => {
  const blocks = eventBlocks([
    piece('text-delta', '先'),
    piece('text-delta', '看'),
    piece('reasoning-delta', '想'),
    piece('text-delta', '再'),
    call,
    { type: 'unheard/of', data: {}, time: 1 },
    piece('text-delta', '写'),
  ])
  // The unknown event yields no block, so one 'line' stands for both it and the call.
  expect(blocks.map(block => (block.stream ? block.text : 'line'))).toEqual(['先看', '想', '再', 'line', '写'])
})
