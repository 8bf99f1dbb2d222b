import type { AgentInput } from '../../../shared/agents'
import { writeWholeFile } from '../../../system/whole-files'
import type { Services } from '../../services'
import type { Desktop } from '../desktop'

export const agentRequests = ({ agents }: Pick<Services, 'agents'>, desktop: Pick<Desktop, 'getWin'>) => ({
  agentList: () => agents.list(),
  agentSave: (agent: AgentInput = {}) => agents.save(agent),
  agentRemove: (id: string) => agents.remove(id),
  agentPromoteSystem: (change: { id?: string; newName?: string; newDescription?: string } = {}) =>
    agents.promoteToSystemAgent(change),
  agentImportDir: () => agents.importDir(),
  agentScanImports: () => agents.scanImports(),
  agentReadMemoryFile: (path = '') => agents.readMemoryFile(path),

  agentExport: async (id: string) => {
    const content = agents.exportPackage(id)
    const filePath = await desktop.getWin()?.saveDialog({
      title: '导出 Agent 配置（跨设备迁移）',
      defaultName: agents.exportFileName(id),
      filters: [{ name: 'Agent 迁移包', extensions: ['agent.json', 'json'] }],
    })
    if (!filePath) return { canceled: true as const }
    await writeWholeFile(filePath, content)
    return { canceled: false as const, filePath }
  },
})
