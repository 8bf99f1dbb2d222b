/**
 * Requests whose service isn't built yet. They answer with a sentence that says so. When a service arrives, its names
 * move from here into a group of handlers of their own, in `index.ts`.
 */
const PENDING = {
  技能: ['skillProgramsToTools'],
  流程编排: [
    'flowList',
    'flowGet',
    'flowSave',
    'flowRemove',
    'flowRun',
    'flowTest',
    'flowExportSkill',
    'flowAudit',
    'flowInputs',
  ],
  流程智能生成: ['flowPlan', 'flowAiRepair', 'flowCatalog'],
  技能工具节点: [
    'skillToolsList',
    'skillToolsRead',
    'skillToolsSave',
    'skillToolsClear',
    'skillToolsScan',
    'skillToolsDescribe',
  ],
} as const

type PendingRequest = (typeof PENDING)[keyof typeof PENDING][number]

export const pendingRequests = (): Record<PendingRequest, (...args: unknown[]) => never> =>
  Object.fromEntries(
    Object.entries(PENDING).flatMap(([feature, names]) =>
      names.map(name => [
        name,
        () => {
          throw new Error(`「${feature}」功能尚未提供`)
        },
      ]),
    ),
  ) as Record<PendingRequest, () => never>
