/** The names of a reply's fields, which some models translate along with their values. */
import { fieldsOf, isRecord } from '../../../shared/json'
import type { Fields } from '../text'

const TRANSLATED: Record<string, string> = {
  name: '名称 名字 编排名称 变量名',
  desc: '说明 描述',
  nodes: '节点 步骤 节点列表',
  edges: '连线 连接 边',
  entry: '入口 起点',
  inputs: '输入 用户输入',
  questions: '问题 待确认',
  key: '标识 编号 键',
  kind: '类型 种类 节点类型',
  label: '标签 标题 动作名',
  tool: '工具 工具名 调用工具',
  args: '参数',
  store: '存储 存为 保存',
  set: '设置 赋值 变量列表',
  value: '值 内容',
  cond: '条件 判断条件',
  left: '左边 左侧 变量 字段',
  op: '运算符 操作符 比较符 比较 比较方式',
  right: '右边 右侧 比较值 目标值 阈值',
  mode: '模式 循环方式',
  list: '集合 列表 清单',
  times: '次数',
  collect: '收集 收集变量',
  prompt: '提示词 提示',
  system: '系统提示 角色',
  outputVar: '输出变量 结果变量',
  format: '格式 输出格式',
  from: '从 来源 起始',
  to: '到 目标 去向',
  fromPort: '出口',
}

const KEYS = new Map(Object.entries(TRANSLATED).flatMap(([key, words]) => words.split(' ').map(word => [word, key])))

/** What stands under these is called by its own names: parameters and variables. */
const OWN = ['args', 'params', 'store', 'vars']

function withOwnKeys(given: unknown, isNamedByUser = false): unknown {
  if (Array.isArray(given)) return given.map(each => withOwnKeys(each))
  if (!isRecord(given)) return given
  const members = Object.entries(given).map(([name, value]) => {
    const key = isNamedByUser ? name : (KEYS.get(name.trim()) ?? name)
    return [key in given ? name : key, withOwnKeys(value, OWN.includes(key))]
  })
  return Object.fromEntries(members)
}

export const inOwnKeys = (reply: Fields): Fields => fieldsOf(withOwnKeys(reply))
