/** Flows in the real window, with real mouse and key events. */
import { expect, test } from 'vitest'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { links, setting, toolNode } from './support/flows'
import { scriptOf } from './support/tools'

test('a flow is drawn on a scrolled canvas, filled in, saved and run', async () => {
  const application = await startApplication()
  const { page } = application
  // The script returns its parameters, so the output of a run shows exactly what each tool was
  // given.
  const tool = async (name: string, ...params: string[]) => {
    const definition = { name, desc: name, code: scriptOf('return params'), params: params.map(name => ({ name })) }
    return answered(await application.request('toolSave', definition)).id
  }
  // The first two tools share only the parameter text. Changing from one to the other must keep
  // its value, drop old and ask for new.
  const [first, second, off] = [await tool('甲', 'text', 'old'), await tool('乙', 'new', 'text'), await tool('丙', 'k')]
  const kept = { toolId: off, disabled: true, inputs: [{ param: 'k', from: 'const', value: '留着' }] }
  const { id } = answered(
    await application.request('flowSave', {
      name: '画布',
      nodes: [
        { ...setting('a', '__proto__', ''), x: 420, y: 320 },
        toolNode('b', first, { x: 720, y: 320 }),
        toolNode('c', off, { ...kept, x: 720, y: 470 }),
      ],
      edges: links('a>c'),
    }),
  )
  // The tool is switched off only after the flow has been saved with it. Its node is disabled, so
  // the flow must still run and keep the node's settings.
  await application.request('toolToggle', { id: off, enabled: false })
  const devtools = await page.context().newCDPSession(page)
  // The function that lists listeners exists only in the console's own scope, which the flag makes
  // available to the expression.
  const listeners = async () => {
    const { result } = await devtools.send('Runtime.evaluate', {
      expression: '[window, document].flatMap(each => Object.values(getEventListeners(each)).flat()).length',
      includeCommandLineAPI: true,
    })
    return result.value
  }
  const open = () => page.evaluate(`openFlowEditModal('${id}')`)
  const card = (nodeId: string, part = '') => page.locator(`.flow-card[data-id=${nodeId}] ${part}`)
  const field = (name: string) => page.locator(`.flow-side [name="${name}"]`)
  const focused = () => page.evaluate(() => (document.activeElement as HTMLInputElement).name)
  await open()
  await page.click('.dialog-foot [data-close]')
  await page.locator('.dialog').waitFor({ state: 'detached' })
  // The test driver adds listeners of its own when it first works among the page's scripts.
  await page.locator('body').evaluate(() => {})
  const before = await listeners()
  // A listener left behind at each opening would add up to twenty here, and the comparison at the
  // end of the test would show it.
  for (let count = 0; count < 20; count++) {
    await open()
    await page.click('.dialog-foot [data-close]')
    await page.locator('.dialog').waitFor({ state: 'detached' })
  }
  await open()
  // While the dialog rises into its place, a card lies elsewhere at each moment.
  await page.locator('.dialog').evaluate(dialog => Promise.all(dialog.getAnimations().map(({ finished }) => finished)))
  // With the canvas scrolled, a position in the window differs from one on the canvas, so drags
  // that ignore the offset would put cards and lines in the wrong place.
  await page.locator('.flow-canvas').evaluate(canvas => canvas.scrollTo(400, 300))

  await card('b', '.flow-card-head').hover()
  // The box is measured after hovering, since hovering may scroll the card into view first.
  const head = (await card('b', '.flow-card-head').boundingBox())!
  const line = () => page.locator('.flow-edges path').first().getAttribute('d')
  await page.mouse.down()
  // The pointer moves 30 to the right and 20 down, so the card goes from 720, 320 to 750, 340,
  // which the saved flow has to show.
  await page.mouse.move(head.x + head.width / 2 + 30, head.y + head.height / 2 + 20, { steps: 3 })
  await page.mouse.up()
  // The second link to b repeats the first, and the last leads from a to itself. Neither may be
  // added, so with the link to c there are two lines.
  for (const target of ['b', 'b', 'a'])
    await card('a', '[data-port=out] .flow-dot').dragTo(card(target, '.flow-card-body'))
  await expect.poll(() => page.locator('.flow-edges g').count()).toBe(2)
  const drawn = await line()
  await card('a', '.flow-card-head').dragTo(card('a', '.flow-card-body'))
  await expect.poll(line).not.toBe(drawn)
  // The click goes just left of the entry of c, onto the line itself. Removing that line leaves
  // only the link from a to b.
  const { x, y } = (await card('c', '.flow-in').boundingBox())!
  await page.mouse.click(x - 5, y + 4)
  await page.click('[data-do=unlink]')

  await card('a').click()
  await field('label').click()
  // The cursor is moved back before the z, so text composed there must land in the middle. If a
  // redraw lost the cursor or broke off the composition, the label would come out in another
  // order.
  await page.keyboard.type('<b>z')
  await page.keyboard.press('ArrowLeft')
  await devtools.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
  await page.keyboard.insertText('你')
  await page.keyboard.type('!')
  await page.keyboard.press('Tab')
  await expect.poll(focused).toBe('disabled')
  // The typed angle brackets appear on the card as text and are not read as markup.
  await expect.poll(() => card('a', 'b').innerText()).toBe('a<b>你!z')
  await field('set.0.value').fill('值')
  for (const _ of [2, 3, 4]) await page.click('[data-do=add-row]')
  // The row without a name goes too, and the one that was pressed is the one that is removed.
  await field('set.1.name').fill('')
  await page.locator('[data-do=remove-row]').nth(2).click()
  // Of the four rows the second has lost its name and the third was removed, so the former fourth,
  // v4, now stands at index 1.
  await field('set.1.value').fill('四')
  await card('b').click()
  await field('inputs.0.from').selectOption('var')
  await field('inputs.0.value').fill('{{__proto__}}')
  // The tool is changed after its input was tied to the variable. The run below shows that text
  // still gets the variable's value, while new is asked for in the form.
  await field('toolId').selectOption(second)
  await card('c').click()
  await field('label').fill('停着')
  await page.click('[data-do=try]')
  await page.fill('.flow-run [name=new]', '新')
  await page.click('[data-do=run]')
  await page.locator('.flow-summary.good').waitFor()
  await expect.poll(() => page.innerText('.flow-output')).toMatch(/"new": "新",\s+"text": "值"[\s\S]*__proto__ = "值"/)

  // The disabled node has to come back with its tool and its constant input, although its label
  // was edited while the tool was off.
  expect(answered(await application.request('flowGet', id))).toMatchObject({
    nodes: [{ set: [{ name: '__proto__' }, { name: 'v4', value: '四' }] }, { x: 750, y: 340, toolId: second }, kept],
    edges: links('a.out>b'),
  })
  await page.click('.dialog-foot [data-close]')
  // The dialog is closed by now, so the number has to be the one from before the twenty openings.
  await expect.poll(listeners).toBe(before)
})
