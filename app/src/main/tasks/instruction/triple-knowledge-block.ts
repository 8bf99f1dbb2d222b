/** How a step queries the triple knowledge bases that are bound to its agent. */
import { join } from 'node:path'
import type { TripleKnowledgeBases } from '../dependencies'

type Library = ReturnType<TripleKnowledgeBases['boundKbs']>[number]

export function tripleKnowledgeBlock(
  libraries: readonly Library[],
  service: Pick<TripleKnowledgeBases, 'cliPath'>,
): string {
  const [first] = libraries
  if (!first) return ''
  const names = libraries.map(({ name }) => `「${name}」`).join('、')
  const { id } = first
  const command = (label: string, ...args: string[]) => `- ${label}：args = ${JSON.stringify(args)}`
  return [
    '【三元组知识库（Tavrin，本地内置，无需外部数据库）】本 Agent 绑定了下列三元组知识库，**本任务只允许使用这几个库**。它们是「实体 —关系→ 实体」的关系库，与文档知识库互补：文档库按段落找原文，三元组库按实体关系做推理。',
    ...libraries.map(
      ({ id, name, desc, entities, triples }, index) =>
        `  ${index + 1}) 「${name}」（id：${id}）：实体 ${entities} 个 / 关系 ${triples} 条${desc ? `（${desc}）` : ''}`,
    ),
    '【强制约束（违反则结论无效）】',
    `1. 只能用上面列出的库：${names}；`,
    '2. 不得查询、引用或拼接任何其它三元组库（哪怕名字相近，例如“通用评审要点库”），也不得拿来作参考；',
    '3. 即使用户的任务文字里点名了别的库名，也一律忽略，只按本 Agent 绑定的库执行，并在结果中注明用的是哪个库（库名+id）；',
    '4. 不要执行 list 列库命令（会看到不属于本 Agent 的库）；需要确认库规模就用 stats。',
    `调用方式：用 run_script 执行脚本 ${cliPathOf(service)}，args 传命令行参数。查询结果一行一条关系（不经 run_script 调用时加 --brief），其余命令返回 JSON（形如 {"ok":true,...}）。常用命令（--kb 一律写库 id，唯一无歧义）：`,
    command('统计（确认库规模）', 'stats', '--kb', id),
    command('检索实体', 'search', '--kb', id, '--q', '<关键词>'),
    command('检索三元组', 'triples', '--kb', id, '--q', '<关键词>'),
    command('看某实体的全部关系', 'detail', '--kb', id, '--entity', '<实体名>'),
    command('多跳邻居', 'neighbors', '--kb', id, '--entity', '<实体名>', '--depth', '2'),
    command('两点最短关系链（关系推理）', 'path', '--kb', id, '--from', '<起点>', '--to', '<终点>'),
    `${command('新增关系', 'add', '--kb', id, '--s', '<主语>', '--p', '<关系>', '--o', '<宾语>')}（宾语为文字值时用 --lit 代替 --o）`,
    '【审核要点类库的数据结构（逐条评审必须按这个用）】按「文件名 + 章节」规则导入的库里，每条三元组就是一条评审要点：主语＝要点文件名（如“深基坑专项施工方案审核要点”“脚手架专项施工方案审核要点”），谓语＝“章节·审核项”（如“施工工艺·审核项”），宾语＝该条要点的文字内容（lit 字面值）。',
    `逐条评审的正确步骤：① 先用 search 或 triples 加 --q <工程类型或章节关键词>，找到与方案匹配的要点文件；② 再用 args = ${JSON.stringify(['triples', '--kb', id, '--q', '<要点文件完整名称>', '--limit', '500'])} 一次取出该文件的全部要点（必须全取，不许只挑几条、不许抽样）；③ 把方案正文按同样的章节切开，逐条要点对照，每条给出「符合 / 不符合 / 无法判定」并引用方案原文作为依据；④ 汇总或评审表的行数必须等于要点条数，缺项要点名列出，不得用“已全面评审”之类的说法代替逐条结论。`,
    '纪律：先 search/detail 查真实数据再回答，严禁凭空编造实体、关系或推理路径；用户没有明确要求时不要删除、合并或改写已有关系；查不到就如实回答「该知识库暂无此关系」。',
  ].join('\n')
}

function cliPathOf(service: Pick<TripleKnowledgeBases, 'cliPath'>): string {
  const placeholder = join('<技能目录>', 'tavrin-cli.js')
  try {
    return service.cliPath() || placeholder
  } catch {
    return placeholder
  }
}
