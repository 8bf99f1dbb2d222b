/*
 * Drives the dialog for triples in a real page, by pressing, typing and dragging as a user does,
 * and checks the result on screen and in the services behind it. The tests share the helper
 * dialog, which opens a page and adds short ways to press, fill in and wait. Data is partly made
 * through the dialog and partly put straight into the services, which also lets a test change the
 * store behind the dialog's back. The steps of a test build on each other, so their order matters.
 * Waiting is done by polling or by waiting for a toast, since most presses have effects that come
 * later.
 */
import { expect, test } from 'vitest'
import { chineseLeft } from '../../../../test/support/chinese-left'
import { startModelServer } from '../../../../test/support/model-server'
import { openPage } from '../../../../test/support/page-window'

/**
 * A name that would turn into an element if it were ever inserted as markup.
 */
const MARKUP = '<i>塔吊</i>'

async function dialog(options?: Parameters<typeof openPage>[0]) {
  const window = await openPage(options)
  const { page } = window
  // A locator is resolved anew at each use, so after a dialog opens or closes this means the mask
  // that is first by then.
  const front = page.locator('#modal-root .mask').first()
  const seen = (selector: string) => front.locator(`${selector}:visible`)
  // With a row text, the press goes to the last visible card that contains it; without one, to the
  // last visible button of that action in the whole mask.
  const press = (action: string, row?: string) =>
    (row ? seen('.card').filter({ hasText: row }).last() : front).locator(`[data-do=${action}]:visible`).last().click()
  const submit = async (values: Record<string, string>) => {
    for (const [name, value] of Object.entries(values)) await seen(`form [name=${name}]`).fill(value)
    // Enter in an input submits its form, so no button has to be found.
    await seen('form input').first().press('Enter')
  }
  return {
    ...window,
    seen,
    press,
    submit,
    open: () => page.click('[data-page=tavrin]'),
    tab: (key: string) => page.click(`[data-tvtab=${key}]`),
    told: (text: string) => page.locator('.toast', { hasText: text }).waitFor(),
  }
}

test('a user keeps a base by hand', async () => {
  const { page, open, tab, press, submit, told, seen, services } = await dialog()
  await open()
  await press('new')
  await submit({ name: '工地' })
  await told('知识库已创建')
  await tab('entity')
  await press('new')
  // The value holds a "=" of its own, and the second line has no value.
  await submit({ name: MARKUP, type: '<i>设备</i>', props: '高度：a=b\n无值=' })
  await told('实体已创建')
  await expect.poll(() => seen('.list').innerText()).toContain('高度: a=b')
  // An alias with a comma in it can't be told from two aliases once it is joined into text. The
  // edit below must bring it back as one.
  await services.tavrin.upsertEntity('工地', { name: MARKUP, aliases: ['甲，乙'], props: { 宽: '1' } })
  await press('search')
  await press('edit', '甲，乙')
  await submit({ type: '', props: '高度=a=b' })
  await told('实体已更新')
  const { entity } = services.tavrin.entityDetail('工地', MARKUP)
  // The emptied type falls back to 概念, and the properties are those of the form: 宽 is gone, and 高度
  // is split at the first "=" only.
  expect(entity).toMatchObject({ type: '概念', aliases: ['甲，乙'], props: { 高度: 'a=b' } })
  await tab('triple')
  // 张三丰 and 张三 are alike enough to be proposed for merging below. Five entities come of this: the
  // marked-up one, both persons, 3号楼 and 门.
  for (const [s, o] of [
    ['张三', MARKUP],
    ['张三丰', '3号楼'],
    ['张三', '门'],
  ] as const) {
    await press('new')
    await submit({ s, p: '负责', o })
    await seen('.card').filter({ hasText: o }).waitFor()
  }
  await tab('entity')
  await press('merge')
  await press('use')
  await press('merge')
  // 张三丰 had one triple, the one with 3号楼, and it now starts from 张三.
  await told('已合并：张三丰 → 张三（改指 1 条关系）')
  await press('detail', MARKUP)
  await press('graph')
  await expect.poll(() => seen('.tv-legend').innerText()).toContain('概念')
  await press('path')
  await seen('[name=from]').selectOption({ label: MARKUP })
  await seen('[name=to]').selectOption({ label: '3号楼' })
  await press('find')
  // The way runs through 张三 and takes the first triple against its direction. It exists only
  // because of the merge, which gave 张三 the triple to 3号楼.
  await expect.poll(() => seen('.notice').innerText()).toBe(`共 2 跳：\n张三 —负责→ ${MARKUP}\n张三 —负责→ 3号楼`)
  // No name became an element in any of the dialogs so far.
  await expect.poll(() => page.locator('#modal-root i').count()).toBe(0)
  await page.click('.dialog-foot [data-close]')
  await tab('entity')
  // The merged name lives on as an alias, by which the card of 张三 is found.
  await press('remove', '别名：张三丰')
  await page.click('.mask.above .main')
  await told('已删除，连带移除 3 条关系')
  // Five entities less the merged one and the deleted one leave three. The three triples began at
  // 张三 and went along.
  expect(services.tavrin.stats('工地')).toMatchObject({ entityCount: 3, tripleCount: 0 })
})

// The graph is a canvas without elements to look for, so the node's position is computed and the
// click has to hit it.
test('the graph follows wheel, drag and click, also after reopening', async () => {
  const { page, open, tab, seen, services } = await dialog()
  await services.tavrin.create({ name: '工地' })
  await services.tavrin.upsertEntity('工地', { name: '塔吊' })
  await open()
  await tab('graph')
  await expect.poll(() => seen('.tv-legend').innerText()).toContain('1 个实体')
  // The only node lies in the middle. Dragged, by way of the outside, to 100 px from the pointer, it is 112 px from it after one notch.
  const middle = () =>
    seen('canvas').evaluate(async canvas => {
      // Measured before the opening animations end, the canvas would be somewhere else. Animations
      // on other timelines, such as scrolling, are left out, as they need not finish by
      // themselves.
      await Promise.all(
        document
          .getAnimations()
          .filter(({ timeline }) => timeline === document.timeline)
          .map(({ finished }) => finished),
      )
      const { x, y, width, height } = canvas.getBoundingClientRect()
      return { x: x + width / 2, y: y + height / 2 }
    })
  const { x, y } = await middle()
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(5, 5)
  await page.mouse.move(x + 100, y)
  await page.mouse.up()
  // Letting go after a drag must not count as a click on the node, so the hint is still there.
  await expect.poll(() => seen('.tv-neighbors').innerText()).toBe('点「生成图谱」开始')
  // Both notches zoom around a point 200 px right of the middle, 100 px from the dragged node.
  await seen('canvas').dispatchEvent('wheel', { deltaY: -1, clientX: x + 200, clientY: y })
  await seen('canvas').dispatchEvent('wheel', { deltaY: -1, clientX: x + 200, clientY: y })
  await page.click('.dialog-foot [data-close]')
  await open()
  await tab('graph')
  // Called for its waiting alone: the dialog has to be at rest before the click.
  await middle()
  // Two notches make 100 × 1.12² = 125.44 px, so the node is at x + 74.56. Hitting it there shows
  // that drag and zoom outlived the dialog.
  await page.mouse.click(x + 200 - 100 * 1.12 ** 2, y)
  await expect.poll(() => seen('.tv-neighbors').innerText()).toContain('出边 0 · 入边 0')
})

test('in English, names stay as they are, and two quick presses open one dialog', async () => {
  const { page, open, tab, press, told, seen, services } = await dialog({ lang: 'en' })
  await services.tavrin.create({ name: '知识库' })
  // These names are also words of the interface, so a translation that went too far would change
  // them.
  for (const name of ['保存', '取消', '确定']) await services.tavrin.upsertEntity('知识库', { name })
  await open()
  await tab('entity')
  await press('remove', '保存')
  await expect.poll(() => page.innerText('.question')).toContain('Delete the entity "保存"?')
  await page.keyboard.press('Escape')
  // Removed behind the dialog's back: the list still shows the card, and asking for its details
  // must give the store's message.
  await services.tavrin.removeEntity('知识库', '确定')
  await press('detail', '确定')
  await expect.poll(() => seen('.tv-detail-place').innerText()).toMatch(/^There is no entity "/)
  await tab('io')
  // The first line has two columns and is reported as #1; the second has enough to be imported.
  await seen('[name=text]').fill('保存,取消\n保存,4,250 元,取消,')
  await press('text')
  await told('Import finished')
  await expect.poll(() => seen('.tv-outcome').innerText()).toContain('#1: Fewer than three columns')
  await expect.poll(() => chineseLeft(page)).toEqual([])
  await tab('graph')
  await seen('[name=focus]').fill('关闭')
  await press('load')
  await told('There is no entity "关闭"')
  // Both clicks happen in one go, before anything awaited after the first can run.
  await seen('[data-do=path]').evaluate((button: HTMLElement) => [button.click(), button.click()])
  await seen('[name=to]').selectOption({ label: '取消' })
  await press('find')
  await expect.poll(() => seen('.notice').innerText()).toContain('from "保存" to "取消"')
  // The dialog itself and one for the path; a second path dialog would make it three.
  await expect.poll(() => page.locator('#modal-root .mask').count()).toBe(2)
})

test('in English, text is extracted and reviewed, and a change of base takes nothing along', async () => {
  const items = [MARKUP, '步距'].map(s => ({ s, p: '最大限值', o: '1.8m' }))
  // The first request is answered with the two triples, the second one stalls, so that an
  // extraction is still running when the base changes.
  await using server = await startModelServer([[JSON.stringify(items)], [{ stall: true }]])
  const { page, open, tab, press, submit, told, seen, services, asked } = await dialog({ lang: 'en' })
  const { tavrin, models } = services
  await tavrin.create({ name: '知识库' })
  const other = await tavrin.create({ name: '另一个' })
  await open()
  await tab('extract')
  await seen('.tv-relations input').first().waitFor()
  // Saved after the tab was first opened, so choosing the tab again has to fetch the models anew.
  await models.save({ name: 'A', provider: 'p', model: 'm', apiKey: 'k', baseURL: server.baseURL, standalone: true })
  await tab('extract')
  await expect.poll(() => seen('[name=model]').inputValue()).not.toBe('')
  await seen('[name=text]').fill('扣件式支撑架立杆步距不得超过1.8m')
  await press('start')
  await told('Extraction finished with 2')
  await expect.poll(() => seen('.tv-review').innerText()).toContain(`${MARKUP}\n—最大限值→`)
  // No tab may be wider than the dialog. The tab extract comes last because the next steps take
  // place there.
  for (const key of ['kb', 'entity', 'triple', 'graph', 'io', 'agent', 'extract']) {
    await tab(key)
    await expect.poll(() => seen('.dialog-body').evaluate(body => body.scrollWidth - body.clientWidth)).toBe(0)
  }
  await expect.poll(() => chineseLeft(page)).toEqual([])
  // Stands for the second press of a double click, which must not delete. The count of requests
  // below proves it.
  await seen('[data-do=delete]').first().dispatchEvent('click', { detail: 2 })
  await press('edit', '步距 —')
  await submit({ value: '1.5m' })
  await told('Changed and approved')
  // The one request is the edit.
  expect(asked.filter(({ name }) => name === 'tvReviewAct')).toHaveLength(1)
  // The triple goes with its entity, while its review entry still waits. Saving that entry must
  // fail inside the form.
  await tavrin.removeEntity('知识库', MARKUP)
  await press('edit')
  await submit({ value: '2m' })
  await expect.poll(() => seen('.notice.bad').innerText()).toBe("This triple doesn't exist")
  // A click beside the form, which holds an unsaved edit, brings up a question that is answered
  // with yes.
  await page.mouse.click(5, 300)
  await page.click('.mask.above .main')
  await press('start')
  await tab('triple')
  // Left open on purpose, so that the change of base has a form to clear away.
  await press('edit', '1.5m')
  await page.selectOption('#tv-kb', other.id)
  await expect.poll(() => page.locator('.tv-form').count()).toBe(0)
  await tab('extract')
  // The extraction for the former base still hangs, yet it must not block the start in the new
  // one.
  await expect.poll(() => seen('[data-do=start]').isEnabled()).toBe(true)
  expect(tavrin.stats(other.id).tripleCount).toBe(0)
  // Ends the stalled request, which would otherwise go on after the test.
  services.tavrinExtract.stop()
})

test('documents that are still being read when the start is pressed are extracted, too', async () => {
  // Holds back the preview of /b.pdf until the test lets it go.
  const { promise, resolve } = Promise.withResolvers<void>()
  const { open, tab, press, seen, services, asked } = await dialog({
    answers: {
      modelList: () => ({ configs: [{ id: 'm', name: 'M' }], activeId: 'm' }),
      tvExtractPick: () => ({ ok: true, files: ['/a.txt', '/b.pdf'] }),
      tvExtractPreview: async (file: string) => {
        if (file === '/b.pdf') await promise
        return { file, name: file, chars: 9, chunks: 1, warn: '' }
      },
      // Refusing is enough, since the test looks at the arguments of the call and not at an
      // extraction.
      tvExtractStart: () => ({ ok: false, message: '' }),
    },
  })
  await services.tavrin.create({ name: '工地' })
  await open()
  await tab('extract')
  await seen('.tv-relations input').first().waitFor()
  await expect.poll(() => seen('[name=model]').inputValue()).toBe('m')
  await press('pick')
  await expect.poll(() => seen('.tv-files').innerText()).toContain('/a.txt')
  await press('start')
  // Released after the press, so the start has to wait for the second document. Without that,
  // files would hold /a.txt alone.
  resolve()
  await expect
    .poll(() => asked.find(({ name }) => name === 'tvExtractStart')?.args)
    .toMatchObject([{ files: ['/a.txt', '/b.pdf'] }])
})
