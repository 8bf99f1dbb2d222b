/*
 * Checks the texts by which models are told who they are, in Chinese and English. The expected
 * sentences are written out here rather than imported, so a change of wording in the platform's
 * constants has to be made in this file too.
 */
import { expect, test } from 'vitest'
import { identityBlock, roleLine, workAtLine } from './platform'

const POSITION = '不同企业可基于本平台开发、配置并落地符合自身业务场景的具体智能体（客户端版本 / 企业端版本）与技能'

test('a bound agent keeps its role in either language, and says where it runs', () => {
  const agent = { name: '标书助手', description: '' }
  // A language other than English, here French, gets the Chinese texts. The empty description is
  // replaced by the general duty.
  expect(roleLine(agent, 'fr')).toBe(
    `【角色设定】你是「标书助手」。请根据任务要求认真完成工作。\n（你运行在「Oltrane」之上：面向多场景 Agent 开发与技能开放的架构开发平台，${POSITION}。）`,
  )
  expect(roleLine(agent, 'en')).toMatch(
    /^【角色设定】你是「标书助手」。.*\n（你运行在「Oltrane」之上：an architecture platform/,
  )
  // Without a name the agent's description is ignored as well, and the platform's own role is
  // used.
  expect(roleLine({ name: '', description: '无名' }, 'en')).toMatch(
    /^\[Role] You are the assistant of Oltrane, an arch/,
  )
})

test('the identity names three scenes and the titles of the capabilities, not their explanations', () => {
  const chinese = identityBlock()
  expect(chinese.split('\n')).toHaveLength(8)
  // The scenes end after the third, so the remaining two of the list must not appear.
  expect(chinese).toContain('（如招标投标、公文与文档处理、技术方案与评审等，均属于本平台上的一个具体场景）；')
  expect(chinese).toContain('能力要点：具体场景智能体落地、技能开放、多 Agent 编排、本地知识库、多模型接入；')
  expect(identityBlock('en')).toContain(
    'capability highlights: scenario-specific agents; open skills; multi-agent orchestration; local knowledge base; multi-model access;',
  )
  expect(workAtLine('en')).toContain('"skill development engineer" working on the Oltrane software platform (')
})
