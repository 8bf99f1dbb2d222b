import type { PackageOrder } from '../../shared/distribution'
import { requireAnswer } from '../../system/silent-disks'
import { officialSite } from '../distribution/app-update'
import type { CheckOptions } from '../distribution/news'
import type { Services } from '../services'

export const distributionRequests = ({
  appUpdate,
  notice,
  remote,
  packageService,
  emit,
}: Pick<Services, 'appUpdate' | 'notice' | 'remote' | 'packageService' | 'emit'>) => ({
  appVersion: () => ({ version: appUpdate.version(), site: officialSite() }),
  appUpdateCheck: (options: CheckOptions = {}) => appUpdate.check(options),
  noticeCheck: (options: CheckOptions = {}) => notice.check(options),

  async appExportPackage(order: PackageOrder = {}) {
    await requireAnswer(order.outDir)
    return packageService.exportSystemPackage(order)
  },
  async appImportPackage({ manifestPath }: { manifestPath?: string } = {}) {
    await requireAnswer(manifestPath)
    return packageService.importSystemPackage(manifestPath)
  },
  async appBuildPackage(order: PackageOrder = {}) {
    await requireAnswer(order.outDir)
    return packageService.buildPackage(order, progress => emit('buildProgress', progress))
  },

  remoteStatus: () => remote.getStatus(),
  remoteStart: () => {
    remote.start()
    return remote.getStatus()
  },
  remoteStop: () => {
    remote.stop()
    return remote.getStatus()
  },
})
