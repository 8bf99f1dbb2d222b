/** The agent's model: one to talk with, or one that makes pictures or videos. */

import type { AgentRecord } from '../../../shared/agents'
import type { VideoModelConfig } from '../../../shared/connections/media'
import { mediaLabel } from '../../../shared/connections/media'
import { $, bracketed, briefly, displayModelName, html, type Markup, redraw, say, state } from '../../common'
import type { Choices } from './choices'

type ChosenModel = Pick<AgentRecord, 'modelConfigId' | 'modelKind'>

interface ModelOption extends ChosenModel {
  label: string
}

const NO_MODEL: ChosenModel = { modelConfigId: '', modelKind: 'chat' }

/**
 * Ids are compared within two camps, chat and media. Id 7 as image and id 7 as video are the same;
 * id 7 as chat is another. An agent whose stored media kind differs from the list is therefore
 * still found.
 */
const isSame = (one: ChosenModel, other: ChosenModel): boolean =>
  one.modelConfigId === other.modelConfigId && (one.modelKind === 'chat') === (other.modelKind === 'chat')

/**
 * The markup is drawn from `value`, and a change in the select is kept in `_chosen`. Thus a redraw
 * for a list that has just arrived doesn't lose the choice.
 */
export class ModelSelect {
  private readonly _element: HTMLElement
  /** Until somebody chooses, it is the active connection. */
  private _chosen: ChosenModel | undefined

  constructor(
    form: HTMLElement,
    private readonly _choices: Choices,
  ) {
    this._element = $('.model', form)
    // Listens on the box around the select, because each drawing replaces the select itself.
    this._element.addEventListener('change', ({ target }) => {
      const [option] = (target as HTMLSelectElement).selectedOptions
      // The id doesn't tell a chat model from a media model, so each option carries its kind in
      // `data-kind`.
      this._chosen = { modelConfigId: option!.value, modelKind: option!.dataset.kind as ChosenModel['modelKind'] }
    })
    this.draw()
  }

  /**
   * Looks up the wanted model in the lists and answers with the kind found there. A model that
   * isn't found is dropped if its list is complete, but kept if the list couldn't be read, so that
   * saving an agent meanwhile doesn't lose its model.
   */
  get value(): ChosenModel {
    const wanted = this._chosen ?? { modelConfigId: state.models.activeId ?? '', modelKind: 'chat' }
    const option = [...chatOptions(), ...mediaOptions()].find(other => isSame(other, wanted))
    if (option) return { modelConfigId: option.modelConfigId, modelKind: option.modelKind }
    // Perhaps it is in the list that couldn't be had.
    return this._choices.isComplete(wanted.modelKind === 'chat' ? 'models' : 'videoModels') ? NO_MODEL : wanted
  }

  /**
   * Undefined goes back to the active connection, whereas an empty id means that no model is
   * chosen.
   */
  set value(model: ChosenModel | undefined) {
    this._chosen = model
    this.draw()
  }

  draw() {
    const chat = chatOptions()
    const media = mediaOptions()
    const { value } = this
    // No model at all counts as listed, since there is nothing to keep.
    const isListed = !value.modelConfigId || [...chat, ...media].some(option => isSame(option, value))
    // Stands in for a model whose list is lacking, so that the select can show it as chosen
    // instead of falling back to the empty option.
    const kept = { ...value, label: say('保留原有模型（模型列表未能读取）') }
    // The notice takes the place of the select when there is neither an option nor a model to
    // keep.
    if (chat.length + media.length === 0 && isListed) return redraw(this._element, this._nothingToChoose())
    // A list without options adds no heading.
    const group = (title: string, options: ModelOption[]) =>
      options.length > 0 &&
      html`
        <optgroup label="${say(title)}">
          ${options.map(option => optionOf(option, isSame(option, value)))}
        </optgroup>`
    redraw(
      this._element,
      html`
        <select id="agent-model">
          <option value="" data-kind="chat">— 请选择 —</option>
          ${!isListed && optionOf(kept, true)}
          ${group('💬 对话大模型', chat)}
          ${group('🖼️🎬 生图/生视频模型', media)}
        </select>
        <span class="hint">选「对话大模型」= 普通 Agent；选「生图/生视频模型」= 创建生图/生视频 Agent（运行时直接生成图片/视频）。</span>`,
    )
  }

  private _nothingToChoose(): Markup {
    // A failed reading is told as such; otherwise the user would be asked to set up models that
    // may exist already.
    const problem = this._choices.problem('models')
    if (problem) return html`<p class="notice warn">${problem}</p>`
    return html`<p class="notice warn">⚠️ 当前尚未配置任何已连通模型。请先到【大模型设置】添加对话模型，或到【视频模型】连接生图/生视频模型后再回来创建 Agent。</p>`
  }
}

const optionOf = ({ modelConfigId, modelKind, label }: ModelOption, isChosen: boolean): Markup => html`
  <option value="${modelConfigId}" data-kind="${modelKind}" translate="no" ${isChosen && 'selected'}>${label}</option>`

const chatOptions = (): ModelOption[] =>
  state.models.configs.map(config => ({
    modelConfigId: config.id,
    modelKind: 'chat',
    label: displayModelName(config),
  }))

/**
 * A connection without a kind counts as one for videos.
 */
const mediaOptions = (): ModelOption[] =>
  state.videoModels.configs.map(config => ({
    modelConfigId: config.id,
    modelKind: config.kind ?? 'video',
    label: mediaModelName(config),
  }))

function mediaModelName({ name, model, providerLabel, kind }: VideoModelConfig): string {
  // The provider goes in front of the model within the same brackets: provider `P` and model `m`
  // are joined to `P·m`, and without a provider `m` stands alone.
  const provider = providerLabel ? `${briefly(say(providerLabel))}·` : ''
  return `${say(mediaLabel(kind))} ${name}${bracketed(provider + model)}`
}
