import { officialSite } from '../distribution/app-update'
import type { CheckOptions } from '../distribution/news'
import type { Services } from '../services'

export const distributionRequests = ({
  appUpdate,
  notice,
  remote,
}: Pick<Services, 'appUpdate' | 'notice' | 'remote'>) => ({
  appVersion: () => ({ version: appUpdate.version(), site: officialSite() }),
  appUpdateCheck: (options: CheckOptions = {}) => appUpdate.check(options),
  noticeCheck: (options: CheckOptions = {}) => notice.check(options),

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
