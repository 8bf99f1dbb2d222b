/**
 * Letters to a support desk, and the same questions in short, over manuals that differ in little but the machine's name.
 * The first set is there to work on. The second is kept aside: no rule was made with a look at it. In the third the
 * machines have names without a number.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

interface Topic {
  title: string
  /** `#` stands for a number that differs from machine to machine. */
  text: string
  /** As customers speak of it. */
  story: string
  ask: string
}

interface Correspondence {
  machines: string[]
  kind: string
  topics: Topic[]
  /** NAME, STORY and ASK are filled in. */
  letters: string[]
}

const topic = (title: string, text: string, story: string, ask: string): Topic => ({ title, text, story, ask })

const WORKSHOP: Correspondence = {
  machines:
    'KM-310 KM-320 KM-330 KM-310S KM-350 GT-80 GT-85 GT-120 GT-120B XR-4500 XR-4600 XR-5500 ZL-16 ZL-18 ZL-26 HD-7A HD-7B HD-9 PV-1002 PV-1003 PV-2003'.split(
      ' ',
    ),
  kind: '压装机',
  topics: [
    topic(
      '液压油',
      '液压油每 #00 小时更换一次，首次运行满 #0 小时须提前更换。请使用 46 号抗磨液压油，油箱容量 # 升，换油时同时清洗吸油滤网。',
      '保养记录上看不出上次是什么时候换的油。',
      '液压油多久换一次，用什么牌号？',
    ),
    topic(
      '报警 E21',
      '屏幕显示 E21 表示伺服驱动器过载。先断电 # 分钟，检查压头是否卡滞，再将过载阈值设为 #0%。仍报警时更换驱动器保险。',
      '昨天夜班起屏幕上一直跳 E21，断电重启也没有用。',
      '这个报警是什么意思，怎样消除？',
    ),
    topic(
      '皮带张紧',
      '同步皮带的张紧力为 #0 牛，用手指按压中点时下沉 # 毫米。皮带打滑或有尖叫声时，松开电机座的四个螺栓重新张紧。',
      '开机后电机一侧有尖叫声，皮带好像在打滑。',
      '皮带要张紧到什么程度？',
    ),
    topic(
      '冷却水',
      '冷却水流量不低于每分钟 # 升，进水温度不高于 #5 度。水质硬度过高会结垢，每季度用除垢剂循环清洗一次。',
      '入夏以后机器温度偏高，我们怀疑水路有问题。',
      '冷却水的流量和温度有什么要求？',
    ),
    topic(
      '轴承润滑',
      '主轴轴承每 #0 个班次加注锂基润滑脂 # 克。加注过多会使轴承发热，加注后空转十分钟再投入生产。',
      '主轴转起来有些发热，操作工说是黄油打多了。',
      '主轴轴承每次应该加多少润滑脂？',
    ),
    topic(
      '零点校准',
      '更换压头后必须校准零点：将压头降到量块上，按住设定键 # 秒，屏幕显示零点已保存。偏差大于 0.0# 毫米时重复一次。',
      '换了新的压头之后，压入深度总是差一点。',
      '零点怎样重新校准？',
    ),
    topic(
      '气源',
      '气源压力为 0.# 兆帕，管径不小于 #0 毫米。压缩空气须经过滤和干燥，含水的空气会使夹爪的气缸锈蚀。',
      '夹爪夹不紧工件，车间的空压机是新换的。',
      '气源压力应该调到多少？',
    ),
    topic(
      '急停复位',
      '按下急停后，先排除危险，再旋出红色按钮，关好防护门，按复位键 # 秒。指示灯变绿后以 #0% 的速度回原点。',
      '新来的同事误按了红色按钮，之后机器就不动了。',
      '急停以后怎样复位？',
    ),
    topic(
      '通讯参数',
      '与上位机通讯采用 Modbus TCP，端口 50#，站号 #。超时设为 #00 毫秒，断线后控制器自动重连三次。',
      '我们想把生产数据接到厂里的系统，现在连不上。',
      '通讯的端口和站号是多少？',
    ),
    topic(
      '电源',
      '供电为三相 380 伏，额定功率 # 千瓦，空气开关不小于 #0 安。接地电阻不得大于 4 欧，不得与电焊机共用一路。',
      '下个月要搬到新厂房，电工在画配电图。',
      '需要多大的空气开关？',
    ),
    topic(
      '运输固定',
      '运输前将压头降到底，用红色支架固定滑台，拧紧 # 个 M1# 螺栓。吊装时只能使用机架顶部的吊环，倾斜不超过 1# 度。',
      '搬家公司问能不能直接用叉车。',
      '运输之前滑台怎样固定？',
    ),
    topic(
      '滤芯更换',
      '回油滤芯每 # 个月更换一次，压差指示器变红时立即更换。拆下端盖前先泄压，新滤芯的密封圈要涂一层液压油，端盖拧紧到 #0 牛米。',
      '压差指示器这两天变红了，仓库里有备用的滤芯。',
      '滤芯怎样更换？',
    ),
    topic(
      '备件',
      '建议常备的备件：密封圈 # 套、保险丝 #0 只、接近开关 # 只、压力传感器一只。订购时请写明机器的出厂编号。',
      '财务让我们把明年的采购计划报上去。',
      '平时应该备哪些备件，各要多少？',
    ),
    topic(
      '噪声',
      '空载噪声不超过 7# 分贝，负载时不超过 8# 分贝。超过时检查减振垫是否老化、地脚螺栓是否松动。',
      '环保部门下周来检查，隔壁车间也投诉过。',
      '噪声正常应该是多少分贝？',
    ),
  ],
  letters: [
    `尊敬的客服：
您好！我们是苏州明远精密机械有限公司设备科。去年十月我公司向贵司购买了一台 NAME，装在二号车间，使用情况一直良好，在此表示感谢。
STORY因为客户催货很急，生产线不能停太久，所以写信向贵司请教。ASK
另外，如果需要派工程师上门，请提前两天告诉我们，以便办理入厂手续。盼早日答复。
此致
敬礼
王建国 电话 0512-6688 2301 2026年3月12日`,
    `你好，
我姓李，在东莞一家做汽车零件的工厂负责维修。厂里的 NAME 是从别的公司转手买来的，没有随机资料，之前的师傅也已经退休了。
STORY我在网上找了很久，说法都不一样，不敢乱动。ASK
麻烦尽快回复，发邮件或者打电话都可以，工作时间我都在。谢谢！
李工 合同编号 HT-2025-0118`,
    `关于：NAME
贵公司售后服务部：
本公司与贵公司合作多年，对产品质量一向放心。近日生产部反映了一个情况，现说明如下。
STORY车间主任要求在本周五之前给出处理意见，并写进作业指导书。请贵公司书面说明：ASK
同时请告知今年的培训班什么时候开始报名，每家企业可以派几个人参加。
顺祝商祺！
华宇集团采购中心 张敏`,
    `客服您好，上次寄来的发票已经收到，没有问题。
今天想问另外一件事。STORY我们这里一共有三台设备，其他两台都正常，只有 NAME 这一台要处理。厂长很着急，已经问了我好几次了。ASK
如果电话里说不清楚，可以发图片或者视频给我，我转给现场的师傅。辛苦了，祝工作顺利！`,
  ],
}

const LABORATORY: Correspondence = {
  machines:
    'TC-20 TC-25 TC-20P TC-200 BQ-605 BQ-615 BQ-650 LUX-3 LUX-4 LUX-34 S7-1200 S7-1500 S9-1200 WA-88C WA-88D WA-98 NE-4100 NE-4110 NE-1400 DR-6 DR-16'.split(
      ' ',
    ),
  kind: '离心机',
  topics: [
    topic(
      '转子清洁',
      '转子每 # 天用中性洗涤剂清洗，晾干后在锥孔涂 # 毫克防咬合脂。不得使用含氯的消毒液，否则铝合金表面会出现斑点。',
      '实验员发现转子表面长了白色的斑点。',
      '转子应该用什么清洗？',
    ),
    topic(
      '不平衡保护',
      '相对的离心管重量相差超过 # 克时，仪器在 #00 转时停机并蜂鸣。重新配平后打开门盖再关上，即可继续运行。',
      '刚升速就停下来，还一直蜂鸣。',
      '两边的管子允许相差多少重量？',
    ),
    topic(
      '门锁故障',
      '停电时门盖可以手动打开：取下前面板右下角的塞子，将随附的六角杆插入 # 厘米，向左转 #0 度。转子未停稳时严禁开盖。',
      '昨晚楼里停电，样品还在里面拿不出来。',
      '停电的时候怎样打开门盖？',
    ),
    topic(
      '制冷',
      '预冷到 4 度约需 # 分钟。冷凝器的散热网每 # 个月除尘一次，背面离墙至少 #0 厘米，环境温度不宜超过 28 度。',
      '设定 4 度，等了一个小时还有十几度。',
      '预冷正常要多长时间？',
    ),
    topic(
      '程序存储',
      '最多可以保存 #0 个程序。设好转速和时间后长按 PROG 键 # 秒，选择编号并确认。上锁的程序须输入管理员密码才能修改。',
      '每次都要重新输入转速和时间，大家嫌麻烦。',
      '怎样把常用的设置保存下来？',
    ),
    topic(
      '碳刷',
      '电机碳刷的长度短于 # 毫米时必须更换，正常使用约 #00 小时。更换后以低速磨合半小时，两只碳刷要同时更换。',
      '机器里有火花和焦味，同事说是电机老化。',
      '碳刷磨到多短就要换？',
    ),
    topic(
      '验证与校准',
      '转速每年校准一次，允许误差为正负 #0 转。校准时从门盖的观察窗用光电转速表测量 # 次，结果填入附录的表格。',
      '质量体系审核的老师要看转速的证明材料。',
      '转速的允许误差是多少，多久校准？',
    ),
    topic(
      '生物安全',
      '离心管破裂后，保持门盖关闭 #0 分钟，戴双层手套用镊子取出碎片，再以 75% 酒精擦拭腔体 # 遍。废物按感染性垃圾处理。',
      '今天早上有一支管子在里面碎了，里面是病人的血样。',
      '这种情况应该怎样处理腔体？',
    ),
    topic(
      '安放位置',
      '仪器放在水平坚固的台面上，台面承重不低于 1#0 公斤，四周留出 #0 厘米的安全区。运行时安全区内不得有人停留或放置危险品。',
      '实验室要重新装修，设计师问台子怎么做。',
      '台面要能承受多少重量？',
    ),
    topic(
      '最高转速',
      '配水平转子时最高 #000 转，配角转子时最高 1#000 转。使用塑料管时须降到管子标明的转速，密度大于 1.2 的样品按公式降速。',
      '新课题的步骤写的转速比平时高很多。',
      '最高可以开到多少转？',
    ),
    topic(
      '软件升级',
      '将固件复制到 U 盘的根目录，关机后插入背面的接口，按住 START 键开机 # 秒。升级约需 # 分钟，其间不得断电。',
      '听说新的固件解决了时钟不准的问题。',
      '固件怎样升级？',
    ),
    topic(
      '保险管',
      '保险管在电源插座上方的小盒里，规格为 # 安慢熔，5×20 毫米。换好后等 # 分钟再开机，连续两次熔断时不要再换。',
      '插上电源以后完全没有反应，插座是好的。',
      '保险管在哪里，是什么规格？',
    ),
  ],
  letters: [
    `主题: 求助
老师好！
我是医学院的研究生，导师让我管理实验室里的公用仪器。STORY我查了实验室的柜子，说明书不知道被谁拿走了。仪器是 NAME，标签上写的是 2022 年生产，序列号 SN20220817-A3。
ASK我们组会在星期三，希望那之前能弄好，不然大家的实验都要推迟。
十分感谢！
陈晓雨`,
    `XX市第二人民医院检验科 来函

我科于三年前购入 NAME 共两台，至今运转正常。科室近期人员变动较大，新到的技师对仪器还不熟悉，希望得到贵方的指导。具体情况是这样的：STORY
为保证病人的报告按时发出，我们暂时借用了急诊的仪器，但不是长久之计。请问，ASK
如有培训视频或者电子版的资料，也请一并发送到科室邮箱 jyk2@example.com，谢谢配合。
检验科主任 周明 分机 8206`,
    `您好，打扰了。我买的东西上个星期到货，包装完好，快递很快，给五星。
不过我有一个小问题想请教。STORY我先生说可以自己处理，我还是想先问问厂家比较稳妥。ASK对了，型号是 NAME，在你们的网上商店下的单，订单号 PO88231907。
还有，质保卡是不是要寄回去才生效？上面的字太小，看不太清楚。谢谢啦！`,
  ],
}

const NAMED: Correspondence = {
  ...WORKSHOP,
  machines:
    '海豚 白鹤 青松 雪豹 飞鱼 金雕 红杉 银狐 玄武 麒麟 云雀 灰狼 黑曜 磐石 天琴 蓝鲸 赤兔 猎户 流星 北极星 长弓'.split(
      ' ',
    ),
}

/** Letters and instructions of a company stand in the same folder, and have much in common with any letter. */
const OFFICE = [
  '来信处理：收到客户来信后，客服应当在两个工作日内答复。说不清楚的，请客户发图片或者视频；着急的，先打电话。',
  '上门服务：派工程师上门须提前两天通知客户，以便客户办理入厂手续。请写明工程师的姓名和电话。',
  '培训班：每年三月和九月开班，每家企业可以派三个人参加，报名时间另行通知。培训资料和视频发到客户的邮箱。',
  '发票与合同：发票随货寄出。合同编号写在信封上，采购中心收到后在本周五之前确认，财务另行登记。',
  '质保：质保卡寄回后生效，质保期一年。转手买来的设备没有质保，维修按次收费，资料可以另外购买。',
  '感谢信：尊敬的客户，感谢您多年来的合作和信任。如有问题，请随时写信或者打电话，我们会尽快答复。祝工作顺利！',
  '投诉：生产线停机的投诉由售后服务部经理处理，书面说明原因和处理意见。客户催货很急的，安排备用机。',
  '停电通知：因线路检修，本周三办公楼停电，请提前保存资料。实验室的仪器和样品由各组自己负责。',
  '搬迁：新厂房下个月启用，搬家公司由行政部联系。各车间把设备清单报给厂长，电工负责配电图。',
  '审核：质量体系审核的老师下周来检查，各科室准备好记录和证明材料，新来的同事要熟悉作业指导书。',
]

/** As people write in a chat. */
const MESSAGES = [
  '我们买了一台 NAME。ASK',
  '您好！请问 NAME ASK谢谢。',
  '你好，我们车间用的是 NAME。STORYASK',
  '上次的发票已经收到，谢谢。我们厂里有一台 NAME。ASK',
  'ASK我们的机器是 NAME。',
  '您好！ASK型号是 NAME，去年买的。培训班什么时候报名？',
]

const wide = (name: string) => name.replace(/[!-~]/g, sign => String.fromCharCode(sign.charCodeAt(0) + 0xfee0))

/** KM-310, KM310, km 310, ＫＭ－３１０ */
const SPELLINGS: ((name: string) => string)[] = [
  name => name,
  name => name.replaceAll('-', ''),
  name => name.replaceAll('-', ' ').toLowerCase(),
  wide,
]

export interface Inquiry {
  letter: string
  question: string
  /** The machine in one short sentence and the question in another, and sometimes a third one about something else. */
  message: string
  /** The same without the machine's name, which stands in an earlier request on another subject. */
  followUp: string
  before: string
  /** Stands in the right passage, and nowhere else. */
  answer: string
}

export const CORRESPONDENCES = { worked: WORKSHOP, aside: LABORATORY, named: NAMED }

/**
 * Writes the manuals and answers what is asked about them: each machine in each spelling. In `layout` "titles" each
 * machine has a file, whose passages don't repeat its name; in "texts" all stand in one, and each passage names its own.
 */
export function writeManuals(
  root: string,
  { machines, kind, topics, letters }: Correspondence,
  layout: 'titles' | 'texts',
): Inquiry[] {
  mkdirSync(root, { recursive: true })
  const passage = (machine: number, place: number) => {
    const { title, text } = topics[place]!
    // The first two tell the machines apart.
    const digits = ((machine * 32 + place * 7) % 81).toString(9).padStart(2, '0')
    let filled = text
    for (const digit of digits + digits) filled = filled.replace('#', String(Number(digit) + 1))
    return { title, text: filled }
  }
  const written = (machine: number) => SPELLINGS[(machine * 3) % 4]!(machines[machine]!)
  const manuals = machines.map((_, machine) => {
    const name = written(machine)
    const passages = topics.map((_, place) => {
      const { title, text } = passage(machine, place)
      return layout === 'titles' ? `## ${title}\n${text}` : `## ${title}\n${name} ${kind}的说明：${text}`
    })
    return { name, text: passages.join('\n\n') }
  })
  if (layout === 'titles') {
    for (const { name, text } of manuals)
      writeFileSync(join(root, `${name} ${kind}手册.md`), `# ${name} ${kind}\n\n${text}`)
  } else writeFileSync(join(root, '手册汇编.md'), manuals.map(({ text }) => text).join('\n\n'))
  writeFileSync(join(root, '办公制度.md'), OFFICE.map(text => `## ${text.split('：')[0]}\n${text}`).join('\n\n'))

  return machines.flatMap((machine, index) =>
    SPELLINGS.map((spell, spelling) => {
      const place = (index * 5 + spelling * 3) % topics.length
      const { story, ask } = topics[place]!
      const name = spell(machine)
      const fill = (text: string) => text.replace('NAME', name).replace('STORY', story).replace('ASK', ask)
      const letter = fill(letters[(index + spelling) % letters.length]!)
      const message = fill(MESSAGES[(index + spelling) % MESSAGES.length]!)
      const before = `${name} ${topics[(place + 1) % topics.length]!.ask}`
      return { letter, message, question: `${name} ${ask}`, followUp: ask, before, answer: passage(index, place).text }
    }),
  )
}
