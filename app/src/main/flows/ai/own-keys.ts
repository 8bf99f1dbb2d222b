/** How a model that translates the names of fields calls those of a drawing. */
import { inOwnKeys, type Translations } from '../../../system/own-keys'
import type { Fields } from '../text'

const TRANSLATED: Translations = {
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

/** Parameters and variables are called by their own names. */
export const graphIn = (reply: Fields): Fields => inOwnKeys(reply, TRANSLATED, ['args', 'params', 'store', 'vars'])
