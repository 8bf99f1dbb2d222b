/** What a session has written becomes a skill as any uploaded folder does. */
import { NAME_CLASH } from '../../../shared/skills'
import type { SkillDevResult } from '../../../shared/skills/development'
import { API, confirmBox, toast } from '../../common'
import { showSkillsUnlessBusy } from '../skills-modal'
import { setSkills } from '../skills-modal/list'

const INSTALLED = '✅ 技能已安装到技能列表'

export async function installDevelopedSkill(dir: string): Promise<void> {
  let answer = await API.skillUpload({ files: [dir] })
  if (answer.ok) toast(INSTALLED, 'success')
  else {
    const message = answer.error.message || '安装失败'
    if (answer.error.code !== NAME_CLASH) return toast(message, 'error', 9000)
    const agrees = await confirmBox(`${message}\n\n是否【覆盖安装】（旧版本会自动备份，可恢复）？`)
    if (!agrees) return toast(message, 'warn', 9000)
    answer = await API.skillUpload({ files: [dir], overwrite: true })
    if (!answer.ok) return toast(answer.error.message || '覆盖安装失败', 'error', 9000)
    toast('✅ 已覆盖安装（旧版本已自动备份）', 'success', 6000)
  }
  setSkills(answer.value)
  showSkillsUnlessBusy()
}

/** Answers what has become of it, if it was installed. Under another name it must replace no skill without a question. */
export async function autoInstallDevelopedSkill({ dir, name }: SkillDevResult, baseName: string): Promise<string> {
  const overwrite = name === baseName
  const answer = await API.skillUpload({ files: [dir], overwrite })
  if (!answer.ok) {
    toast('⚠️ 自动安装未成功，请到右侧「执行结果」手动点「安装到技能列表」', 'warn', 8000)
    return ''
  }
  setSkills(answer.value)
  const told = overwrite ? '✅ 技能更新已自动安装（已覆盖原技能，可直接到「技能项」测试）' : INSTALLED
  toast(told, 'success', 6000)
  return told
}
