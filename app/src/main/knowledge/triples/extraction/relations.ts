/** The only relations that extraction writes, so that its results can be compared and merged across bases. */
import type { Relation } from '../../../../shared/knowledge/triples'

/** Of each: its name, what it says, other words for it, and the subject and the object of an example. */
const TABLE = `
适用规范｜某实体、工序、参数、方案应当遵守或引用的规范、标准、文件｜适用于 适用标准 依据规范 规范依据 执行标准 应符合 参照｜高大模板支撑体系｜《建筑施工扣件式钢管脚手架安全技术规范》JGJ 130-2011
依据文件｜某项要求、方案、评审结论所依据的政府文件、通知、图集｜依据 根据 来源于 出自｜危险性较大的分部分项工程专项施工方案｜建办质〔2018〕31号
包含条款｜规范/文件包含的具体条款号（宾语是条款编号，属值型）｜包含条文 条款 第几条｜《JGJ 130-2011》｜6.2.3
归类为｜把实体归入某个类别、危大工程大类、专业分类｜属于 类别为 分类为 判为 归入｜扣件式钢管高支模｜模板工程及支撑体系
同义名词｜同一事物的两个叫法（用于实体合并与检索召回）｜别名 又称 俗称 等同于 同义词｜预应力锚索｜预应力锚杆
最大限值｜某项参数允许的最大值（宾语是数值+单位，属值型）｜最大允许值 不超过 不得超过 不大于 上限 最大不超过 最大限制 最高限值 限值｜扣件式支撑架立杆步距｜1.8m
最小限值｜某项参数要求的最小值（宾语是数值+单位，属值型）｜最小允许值 不小于 不得小于 不低于 下限 最低要求 最小值｜剪刀撑斜杆与地面倾角｜45°
检测方法｜某实体/参数用什么方法或仪器检测、检查｜检验方法 检查方法 检测手段 验收方法｜立杆垂直度｜经纬仪或吊线检查
验收要求｜某实体/工序的验收条件、验收结论要求｜验收标准 验收条件 应验收｜脚手架搭设完成｜分段验收合格并挂合格牌
控制要点｜施工或管理过程中必须控制的要点、注意事项｜管控要点 关键控制点 注意事项｜高支模混凝土浇筑｜对称分层浇筑、专人监测架体
责任单位｜某项工作的责任主体（施工单位、监理、班组、责任人）｜责任主体 负责单位 责任人 由谁负责｜脚手架搭设验收｜项目技术负责人
所在部位｜实体所在的位置、楼层、轴线、区域｜位于 位置 安装部位 所在区域｜塔吊1号｜3号楼南侧
前置条件｜做某件事之前必须先满足的条件｜前提条件 先决条件 须先 前提｜高支模混凝土浇筑｜模板支撑体系验收合格
违反条款｜某行为/做法违反了哪条规范条款（宾语是条款编号，属值型）｜不符条款 违规条款｜立杆步距 2.0m｜JGJ 130-2011 第 6.2.3 条
`

/** Their objects are values, such as a limit or a clause number, and no entities. */
const OF_VALUES = ['包含条款', '最大限值', '最小限值', '违反条款']

export const RELATIONS: readonly Relation[] = TABLE.trim()
  .split('\n')
  .map(line => {
    const [key = '', desc = '', aliases = '', subject = '', object = ''] = line.split('｜')
    return { key, desc, aliases: aliases.split(' '), lit: OF_VALUES.includes(key), example: [subject, key, object] }
  })
