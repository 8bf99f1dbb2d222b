/** Models that the dialog offers for each vendor. Any other id can be typed. A label says what its model can't do without. */
import type { MediaKind, SuggestedModel } from '../../../shared/connections/media'

/**
 * Video is the default, so a picture model has to name its kind.
 */
const model = (id: string, label: string, kind: MediaKind = 'video'): SuggestedModel => ({ id, label, kind })

/**
 * Most of these ids lack the date that Ark's whole ids end in. wholeModelId in probes.ts finds the
 * dated one by the name from "seed" onwards: doubao-seedance-1-5-pro is looked up as
 * seedance-1-5-pro. Where Ark lists a shorter name, as for seedance-2-0-pro, its SHORTER table
 * must know the entry, so an id changed here may need a change there.
 */
export const ARK_MODELS = [
  model('doubao-seedream-5-0-flash', 'Seedream 5.0 Flash（文生图/图生图）', 'image'),
  model('doubao-seedream-5-0-pro', 'Seedream 5.0 Pro（文生图/图生图）', 'image'),
  model('doubao-seedream-5-0-lite', 'Seedream 5.0 Lite（文生图/图生图）', 'image'),
  model('doubao-seedream-4-0', 'Seedream 4.0（文生图/图生图）', 'image'),
  model('doubao-seedance-1-0-pro-250528', 'Seedance 1.0 Pro（文生/图生视频）'),
  model('doubao-seedance-1-0-lite-t2v', 'Seedance 1.0 Lite（文生视频）'),
  model('doubao-seedance-1-0-lite-i2v', 'Seedance 1.0 Lite（图生视频）'),
  model('doubao-seedance-1-5-pro', 'Seedance 1.5 Pro（文生/图生视频）'),
  model('doubao-seedance-1-5-lite-t2v', 'Seedance 1.5 Lite（文生视频）'),
  model('doubao-seedance-1-5-lite-i2v', 'Seedance 1.5 Lite（图生视频）'),
  model('doubao-seedance-2-0-pro', 'Seedance 2.0 Pro（文生/图生视频）'),
  model('doubao-seedance-2-0-lite-t2v', 'Seedance 2.0 Lite（文生视频）'),
  model('doubao-seedance-2-0-lite-i2v', 'Seedance 2.0 Lite（图生视频）'),
  model('doubao-seedance-2-5-pro', 'Seedance 2.5 Pro（文生/图生视频）'),
  model('doubao-seedance-2-5-lite-t2v', 'Seedance 2.5 Lite（文生视频）'),
  model('doubao-seedance-2-5-lite-i2v', 'Seedance 2.5 Lite（图生视频）'),
]

/**
 * A vendor without an entry gives undefined, though the type promises a list. The labels are mere
 * text: advice about a missing or needless picture comes from traitsOf, by provider and model id,
 * so a label that says 图生视频 has to be kept in step with it by hand. The ark list is the same array
 * as ARK_MODELS, not a copy.
 */
export const SUGGESTED_MODELS: Record<string, SuggestedModel[]> = {
  ark: ARK_MODELS,
  kling: [
    model('kling-v2-1-master', '可灵 v2.1 Master（画质优先）'),
    model('kling-v2-1', '可灵 v2.1 标准（图生视频）'),
    model('kling-v2-master', '可灵 v2 Master'),
    model('kling-v1-6', '可灵 v1.6'),
    model('kling-v1-5', '可灵 v1.5（图生视频）'),
  ],
  vidu: [
    model('viduq1', 'Vidu Q1（1080p，5 秒）'),
    model('vidu2.0', 'Vidu 2.0（图生视频，4 秒或 8 秒）'),
    model('vidu1.5', 'Vidu 1.5（4 秒或 8 秒）'),
  ],
  wan: [
    model('wan2.5-t2v-preview', '万相 2.5 文生视频'),
    model('wan2.2-t2v-plus', '万相 2.2 文生视频 Plus（1080P 或 480P）'),
    model('wan2.2-i2v-plus', '万相 2.2 图生视频 Plus（1080P 或 480P）'),
    model('wanx2.1-t2v-turbo', '万相 2.1 文生视频 Turbo（便宜）'),
    model('wanx2.1-i2v-turbo', '万相 2.1 图生视频 Turbo（便宜）'),
  ],
  runway: [model('gen4_turbo', 'Gen-4 Turbo（图生视频，性价比）'), model('gen4.5', 'Gen-4.5（画质优先）')],
  veo: [
    model('veo-3.1-generate-preview', 'Veo 3.1（预览版）'),
    model('veo-3.1-fast-generate-preview', 'Veo 3.1 Fast（快、便宜些）'),
    model('veo-3.0-generate-001', 'Veo 3.0'),
  ],
}
