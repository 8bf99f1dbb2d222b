/** The `SKILL.md` for a skill folder that has none. */
export const usageText = (root: string, cli: string): string => `---
name: tavrin
description: Tavrin 轻量化私有维基·三元组知识库（本地零数据库）。用于把人物/单位/设备/工序/规范等实体与它们之间的关系存成三元组，支持实体管理、多跳查询、最短路径推理与图谱可视化。触发词：三元组、知识图谱、维基、实体关系、Tavrin、关系库、图谱查询、实体管理、关系推理、neighbors、shortest path。
---

# Tavrin 轻量化私有维基（三元组知识库）

本技能由软件内置，完全在本机运行：不消耗 token，不联网，不需要任何外部数据库。

数据目录：\`${root}\`

调用脚本：\`${cli}\`

## 什么时候用

- 用户问实体之间的关系（谁负责什么、某设备有哪些故障以及由谁处理、某规范约束哪些工序）时，先查三元组知识库，而不是翻文档。
- 用户要把资料里的关系存成知识图谱时，用 \`add\` 分批写入。
- 文档里需要图谱图片时，在软件「三元组知识库」窗口的「图谱」页导出 PNG 或 PDF（界面操作）。

## 调用方式（用 run_script 工具，script 填 node 绝对路径时用 args 传脚本）

\`\`\`json
${JSON.stringify({ script: 'node', args: [cli, 'list'] })}
\`\`\`

如果 run_script 只接受脚本绝对路径，就直接把脚本路径作为 script，参数以 args 追加：

\`\`\`json
${JSON.stringify({ script: cli, args: ['search', '--kb', '项目A关系库', '--q', '塔吊', '--limit', '20'] })}
\`\`\`

## 命令一览（全部输出 JSON，便于你直接读）

| 命令 | 作用 | 例子 |
|---|---|---|
| \`list\` | 列出全部知识库（含实体/三元组数量） | \`list\` |
| \`create --name 库名 [--desc 说明]\` | 新建知识库 | \`create --name 项目A关系库\` |
| \`search --kb 库 --q 关键词 [--limit 20]\` | 检索实体（名称/别名/类型/属性/描述） | \`search --kb 项目A关系库 --q 塔吊\` |
| \`triples --kb 库 [--q 关键词] [--limit 100]\` | 检索三元组 | \`triples --kb 项目A关系库 --q 负责\` |
| \`neighbors --kb 库 --entity 实体 [--depth 2] [--dir both/out/in] [--pred 关系1,关系2]\` | 多跳邻居 | \`neighbors --kb 项目A关系库 --entity 张三 --depth 2\` |
| \`path --kb 库 --from A --to B [--max 4]\` | 最短路径推理 | \`path --kb 项目A关系库 --from 张三 --to 3号楼\` |
| \`detail --kb 库 --entity 实体\` | 实体详情（属性+出入边） | \`detail --kb 项目A关系库 --entity 塔吊1号\` |
| \`add --kb 库 --s 主语 --p 关系 --o 宾语 [--lit 文字值] [--weight 1] [--source 来源]\` | 新增一条三元组（实体不存在会自动建） | \`add --kb 项目A关系库 --s 张三 --p 负责 --o 塔吊1号\` |
| \`upsert --kb 库 --name 实体 [--type 类型] [--aliases a,b] [--desc 说明]\` | 新建/更新实体 | \`upsert --kb 项目A关系库 --name 张三 --type 人\` |
| \`merge --kb 库 --src 实体A --dst 实体B\` | 合并重复实体（三元组重指向） | \`merge --kb 项目A关系库 --src 张工 --dst 张三\` |
| \`import --kb 库 --file 路径\` 或 \`--text "实体,关系,实体"\` | 批量导入（csv/tsv/txt/json/ttl） | \`import --kb 项目A关系库 --file D:/资料/关系.csv\` |
| \`export --kb 库 --format csv/json/ttl --out 路径\` | 导出 | \`export --kb 项目A关系库 --format json --out D:/资料/关系.json\` |
| \`stats --kb 库\` | 统计（类型分布/关系分布/核心实体） | \`stats --kb 项目A关系库\` |
| \`graph --kb 库 [--focus 实体] [--depth 2] [--limit 200]\` | 取图谱数据（节点+连线） | \`graph --kb 项目A关系库 --focus 张三\` |

## 批量导入格式（最常用）

1. CSV / TSV，带表头（推荐）：

\`\`\`
主语,关系,宾语,权重,来源,备注
张三,负责,塔吊1号,1,会议纪要,
塔吊1号,位于,3号楼,1,施工日志,南侧
\`\`\`

表头可用中文（主语/关系/宾语）或英文（s,p,o 或 subject,predicate,object）。

2. 纯文本三列：每行一条「实体,关系,实体」；也可以写箭头行 \`A -> B\`，关系记为「关联」。
3. JSON：\`{"entities":[{"name":"张三","type":"人"}],"triples":[{"s":"张三","p":"负责","o":"塔吊1号"}]}\`
4. RDF Turtle（.ttl）：\`<张三> <负责> <塔吊1号> .\`，或带 \`@prefix\` 的写法。

## 使用纪律（重要）

1. 关系名（谓词）统一用**动词短语**：负责、属于、位于、包含、约束、处理、依赖、上游、下游。
2. 写入前先用 \`search\` 查实体是否已存在，避免同一事物以不同名字建成多个实体；发现重复就用 \`merge\` 合并。
3. 给用户答复时，把查询到的关系用「A —关系→ B」的形式列出来，并说明来自哪个知识库。
4. 查不到就明说「该知识库暂无此关系」，不要编造。
`
