/** How many pictures, charts and diagrams a Word file holds. None in one that can't be read. */
import { OfficePackage } from './office-file/package'

export async function picturesIn(path: string): Promise<number> {
  try {
    await using file = await OfficePackage.open(path)
    return file.partNames().filter(name => /^word\/(?:media\/|charts\/chart\d|diagrams\/data)/i.test(name)).length
  } catch {
    return 0
  }
}
