/** How models call the fields of a drawing, in English and where they translate them. */
import { inOwnKeys, type Translations } from '../../../system/own-keys'
import type { Fields } from '../text'

/**
 * Each field stands before its other names, parted by spaces, so "步骤" is read as `nodes` and "条件"
 * as `cond`. One table serves the flow, its steps and its links alike, which is why `name` covers
 * both "编排名称" and "变量名". No word stands under two fields; keep it so when adding one, or it would
 * no longer be clear which field is meant.
 */
const OTHER_NAMES: Translations = {
  name: '名称 名字 编排名称 变量名',
  desc: '说明 描述',
  nodes: 'steps 节点 步骤 节点列表',
  edges: '连线 连接 边',
  entry: 'entryKey 入口 起点',
  inputs: '输入 用户输入',
  questions: '问题 待确认',
  key: 'id 标识 编号 键',
  kind: 'type 类型 种类 节点类型',
  label: 'title 标签 标题 动作名',
  tool: 'toolId fn fnName action 工具 工具名 调用工具',
  args: 'params 参数',
  store: '存储 存为 保存',
  set: '设置 赋值 变量列表',
  value: 'tpl content 值 内容',
  cond: 'condition 条件 判断条件',
  left: 'variable var subject 左边 左侧 变量 字段',
  op: 'operator comparator comparison 运算符 操作符 比较符 比较 比较方式',
  right: 'compare threshold expected 右边 右侧 比较值 目标值 阈值',
  mode: 'kind2 模式 循环方式',
  list: 'over items 集合 列表 清单',
  times: '次数',
  collect: '收集 收集变量',
  prompt: 'question task 提示词 提示',
  system: '系统提示 角色',
  outputVar: '输出变量 结果变量',
  format: '格式 输出格式',
  file: '文件 输出文件 保存文件 存成文件',
  path: 'filePath fileName 路径 文件路径 文件名',
  from: 'fromKey source 从 来源 起始',
  to: 'toKey 到 目标 去向',
  fromPort: '出口',
}

/** Parameters and variables are called by their own names. */
export const inOurNames = (reply: Fields): Fields =>
  inOwnKeys(reply, OTHER_NAMES, ['args', 'store', 'set', 'vars', 'value'])
