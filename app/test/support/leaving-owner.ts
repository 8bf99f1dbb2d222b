/** Owns a data folder, and is about to end: whoever asks it for its window gets none. */
import { claimInstance } from '../../src/shell/instance'

const [folder = ''] = process.argv.slice(2)
void claimInstance(folder, async () => {
  console.log('asked')
  return false
}).then(() => console.log('owner'))
setInterval(() => {}, 60_000)
