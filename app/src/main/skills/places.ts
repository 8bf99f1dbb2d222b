/**
 * Where skills lie: enabled ones in the agent backend's own skills folder, disabled ones aside, shipped ones with the
 * application. Asked afresh each time, since the settings can move the backend's home.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { decodeText } from '../../system/encodings'
import { backendHome } from '../../system/folders'
import { isFolder } from '../../system/lenient-files'
import { isSilent } from '../../system/silent-disks'
import { ensureDir } from '../../system/util'
import { isPlainName, SKILL_FILE } from './folders'

export interface PlacesDependencies {
  getSettings(): { dshHome?: string }
  getUserDataDir(): string
  /** The application's own folder; its `skills` are the shipped ones. */
  getAppPath(): string
}

export class SkillPlaces {
  constructor(private readonly _deps: PlacesDependencies) {}

  enabledDir(): string {
    return join(backendHome(this._deps.getSettings()), 'skills')
  }

  disabledDir(): string {
    return ensureDir(join(this._deps.getUserDataDir(), 'skills-disabled'))
  }

  shippedDir(): string {
    return join(this._deps.getAppPath(), 'skills')
  }

  /** Where copies of the skill go when another one takes their place. */
  backupOf(name: string): { root: string; name: string } {
    return { root: join(this._deps.getUserDataDir(), 'skills-backup'), name }
  }

  stageDir(): string {
    return join(this._deps.getUserDataDir(), 'skills-upload-stage')
  }

  /** Where a skill lies when it is enabled, and when it is disabled. */
  of(name: string): [enabled: string, disabled: string] {
    return [join(this.enabledDir(), name), join(this.disabledDir(), name)]
  }

  /** What already bears the name, the enabled copy first. */
  copiesOf(name: string): string[] {
    return this._withinReach(name).filter(place => existsSync(place))
  }

  /** The folder of a skill whose name may have come from anywhere. */
  folderOf(name: string): string | undefined {
    return isPlainName(name) ? this._withinReach(name).find(isFolder) : undefined
  }

  /** The text of the skill's `SKILL.md`. */
  read(name: string): string | null {
    if (!isPlainName(name)) return null
    const texts = this._withinReach(name).map(readSkillFile)
    return texts.find(text => text !== null) ?? null
  }

  isShipped(name: string): boolean {
    return existsSync(join(this.shippedDir(), name, SKILL_FILE))
  }

  /** The agent backend's home may lie on a server. */
  private _withinReach(name: string): string[] {
    return this.of(name).filter(place => !isSilent(place))
  }
}

export function readSkillFile(folder: string): string | null {
  try {
    return decodeText(readFileSync(join(folder, SKILL_FILE)))
  } catch {
    return null
  }
}
