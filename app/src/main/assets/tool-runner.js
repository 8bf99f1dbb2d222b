// 本文件由平台自动写入（工具执行壳），请勿手工修改。
const { readFileSync } = require('node:fs')

// JSON has no word for a BigInt, whose digits matter.
const asJson = value => JSON.stringify(value, (_key, member) => (typeof member === 'bigint' ? String(member) : member))
/**
 * The leading line break puts the marker on a line of its own, even if the tool's last output
 * didn't end its line.
 */
const print = (outcome, then) => process.stdout.write(`\n__TOOL_RESULT__${asJson(outcome)}\n`, then)

async function main() {
  const { TOOL_PARAMS, TOOL_PARAMS_FILE, TOOL_CTX } = process.env
  const params = JSON.parse(TOOL_PARAMS_FILE ? readFileSync(TOOL_PARAMS_FILE, 'utf8') : TOOL_PARAMS || '{}')
  const tool = require(process.argv[2])
  const run = [tool, tool?.run, tool?.default].find(candidate => typeof candidate === 'function')
  if (!run) {
    const error = '这个工具的代码没有导出 run 函数（应写成 module.exports = { run }）'
    // Exits only once the write is done, since process.exit can cut off output still on its way
    // into a pipe.
    return print({ ok: false, error }, () => process.exit(3))
  }
  // JSON leaves out undefined, so a tool that returns nothing answers null.
  print({ ok: true, result: (await run.call(tool, params, JSON.parse(TOOL_CTX || '{}'))) ?? null })
}

main().catch(error => {
  print({ ok: false, error: String(error?.message || error), stack: String(error?.stack ?? '').slice(0, 4000) })
})
