/** What steps that collect or insert pictures are told to work from, and how. */

import { bilingual } from '../../../system/user-language'
import type { PictureMark } from './marks'
import type { PictureRole } from './roles'
import { numberedPicture, pictureFolderOf } from './scan'

/** Stands in the place of what knowledge bases would have given. */
export const PICTURE_INPUTS = [
  '【本步输入依据（图片职责步骤专用，覆盖一切冲突说法）】本步为【图片职责步骤】，输入与输出依据【只有】：',
  '① 主载体 Word 文档中要插图的位置（见【图片标注编号】，每条的文字就是本步的图片需求与检索词；文中其它加粗、标色的文字只是正文）；',
  '② 项目目录中真实存在的图片文件；',
  '③ 上方已绑定的图片服务或技能（如有）。',
  '【本地知识库只是文字资料库，与本步无关】知识库的内容既不是本步的输入依据，也不是本步的成果；严禁从知识库的文字里查找、生成或罗列图片。' +
    '本步的依据是编写步骤已完成的主载体 docx，而不是知识库文字。',
].join('\n')

export const pictureDutyBlock = (role: PictureRole, outDir: string): string =>
  role === 'collect' ? collecting(pictureFolderOf(outDir)) : INSERTING

/** A document that is full of bold words names no pictures with them. */
const LISTED_MARKS = 100

/** Empty without any. */
export const marksBlock = (marks: readonly PictureMark[]): string =>
  marks.length === 0
    ? ''
    : [
        '【图片标注编号（图片命名以此为准）】',
        ...marks.slice(0, LISTED_MARKS).map(({ number, wish }) => `${number}. ${wish || '（未写明内容）'}`),
      ].join('\n')

const collecting = (folder: string): string =>
  [
    '【本步图片获取与落盘流程（最高优先级，覆盖本步内一切冲突说法）】',
    '1) 逐条读取【图片标注编号】：每条标注就是一个图片需求；没有这份清单时，按用户的要求收集；',
    '2) 图片的真实来源按此优先级：若上方有图片检索作业流程，或 HTTP 服务说明表明该服务是图片检索服务，图片只能来自该服务的真实返回；' +
      '否则从本 Agent 技能说明指明的图库目录，或项目目录及其子目录（如 图片、图库）中真实存在的图片里，按标注文字的含义挑选（源图只读、成果只写项目目录）；',
    `3) 按标注编号命名：编号 1 的图片为「${numberedPicture(1, '原名')}」，编号 2 为「${numberedPicture(2, '原名')}」，编号 k 为 ${numberedPicture('k', '…')}；没有找到图片的编号空着，后面的不往前移；全部真实保存或复制到「${folder}」；` +
      '复制与改名用 run_script 完成，逐个写明源文件与目标文件，严禁按文件系统的顺序自动改名（会使图片与标注错位）；',
    '4) 保存后用文件工具逐张核实，再汇报：处理的标注条数、每条标注对应的图片、保存目录与文件名；没有匹配图片的标注要如实说明；',
    '5) 严禁：只输出文字而没有图片落盘（本步的产物必须是真实的图片文件）；编造图片路径；拿知识库里的文字清单冒充图片归集；把图片保存到项目目录之外；改写主载体正文；',
    '6) 【复制而非剪切】图片只能从图库或项目目录复制；严禁 shutil.move、os.rename、os.remove、os.unlink 以及任何会移动或删除源图的操作（源图必须原样保留）。',
  ].join('\n')

const INSERTING =
  '【本步执行依据（图片插入步骤）】输入依据＝主载体 Word 文档（上方「当前内容（摘要）」含全文）+ 项目目录中真实存在的图片。' +
  '严禁依据本地知识库文字自行排版插图或改写正文；插图必须落在主载体标注位置（见下方【本步图片插入作业流程】）。'

interface Insertion {
  script: string
  document: string
  /** Where pictures are to be copied. */
  pictureFolder: string
  /** Where they lie, when there are any. */
  foundIn: string | null
  /** The file with the marks and what is known of their pictures. */
  mapping: string
}

export function insertionBlock(insertion: Insertion): string {
  const { script, document, pictureFolder, foundIn, mapping } = insertion
  const args = [
    '--word',
    document,
    '--image-dir',
    foundIn ?? pictureFolder,
    '--anchor-text',
    bilingual('插入图', 'Insert picture'),
    '--recurse',
    '--mapping',
    mapping,
  ]
  return [
    '【本步图片插入作业流程（覆盖一切冲突说法，必须严格执行）】本步职责：把图片插入主载体 Word 文档中用户标注的位置。' +
      '单独一行的“在此插入图片：…”在插图后成为图片下方的图名；其它标注的图片放在该段的【正下方】。',
    '只插入用户明确要求的图片（例如检索某个词、用户只要最匹配的 2 张，就只插这 2 张）；严禁把图库或目录里的其它图片一并插入。',
    // What is there already needn't be copied.
    ...(foundIn
      ? []
      : [
          '【复制而非剪切】图片只能复制到图片目录；严禁移动、改名或删除图库图片和源图（shutil.move、os.rename、os.remove、os.unlink 等）。',
        ]),
    whichPictures(insertion),
    '软件已把插图脚本准备就绪（无需你自己编写脚本）。请用 run_script 工具执行（script 与 args 两个参数）：',
    `script（脚本绝对路径）=${JSON.stringify(script)}`,
    `args（参数数组）=${JSON.stringify(args)}`,
    '执行说明：脚本会真实打开主载体，把图片插到匹配的标注处，覆盖保存该文件，并输出含插入数量与明细的 JSON。执行后你必须：(1) 读取该 JSON；' +
      '(2) success 为 false 时，参数有误的（例如“word file not found”）改正后重试，其它错误以 error 原文作为结果结束本步（例如“file may be open in Word”要请用户先在 Word 中关闭该文档）；' +
      '(3) 没有找到标注段时如实报告；(4) 严禁只输出文字，严禁把图片全部堆到文档末尾，严禁把主载体转成 Markdown 后覆盖，严禁另存为新文件名：' +
      `必须保存回同一路径 ${document}。`,
    ...(foundIn ? [ONLY_THIS_SCRIPT] : []),
  ].join('\n')
}

/** Everything else is refused, though other blocks ask for it. */
const ONLY_THIS_SCRIPT =
  '本步只用这一个脚本：不要调用 save_file，也不要编写或运行其它脚本。是否写入以脚本返回的 JSON 为准，不需要另外读取确认。'

function whichPictures({ pictureFolder, foundIn }: Insertion): string {
  if (foundIn) {
    return (
      '项目目录中已有图片，脚本会把每张图片插到它自己的标注处；' +
      '分不清属于哪处标注的不插入，列在 JSON 的 left 中，请在结果中如实告知。若需要的图片单独在某个子目录里，就把 --image-dir 改为该子目录。'
    )
  }
  return (
    '项目目录中目前没有图片：若已绑定图片检索服务且本步职责包含检索，先调用 GET /api/search?q=<词>&top_k=<N>（N 为用户要求的张数，例如“前2张”即 top_k=2），' +
    `再只把命中的图片复制到「${pictureFolder}」，按标注的编号命名为「${numberedPicture('k', '原名')}」；否则请如实报告“没有图片”，严禁虚构。`
  )
}
