/** A process of its own that works on one task until somebody ends it. */
import { bareServices } from './bare-services'

const [userDataDir = '', baseURL = ''] = process.argv.slice(2)
const { models, projects, run } = bareServices(userDataDir)
projects.create({ baseDir: userDataDir, name: '输出' })
void models
  .save({ name: '测试', provider: 'test', model: 'm', baseURL, apiKey: 'sk-test', standalone: true })
  .then(() => run.startTask({ mode: 'manual', message: '写标书' }))
