/** One opened base. It is changed in memory and lives for one operation; `Tavrin.change` saves it, under the lock. */
import { join } from 'node:path'
import type { EntityView, TavrinKbSummary, TripleView } from '../../../../shared/knowledge/triples'
import { trimmed } from '../../../../system/util'
import { writeJsonFile } from '../../../../system/whole-files'
import { DuplicateLookup, degreeMap, EntityLookup, sayingOf } from './lookups'
import {
  defaultType,
  type Entity,
  firstText,
  type Input,
  isEntityId,
  type KbData,
  LIST_SEPARATOR,
  normKey,
  type Triple,
  uid,
} from './records'

export type EntityInput = Input<'id' | 'name' | 'type' | 'aliases' | 'desc' | 'props'>
export type TriplePatch = Input<'s' | 'p' | 'o' | 'lit' | 'weight' | 'source' | 'note'>
/**
 * The long names are other spellings that `statementIn` reads after the short ones. `sType` and
 * `oType` count only for entities that the triple brings into being.
 */
export type TripleInput = TriplePatch &
  Input<'subject' | 'predicate' | 'object' | 'literal' | 'value' | 'sType' | 'oType'>

const SOURCE_SEPARATOR = '；'
const NO_OBJECT = '宾语或文字值至少填写一个'

export const kbFile = (root: string, id: string): string => join(root, `${id}.json`)

/**
 * `data` is the truth, and the private tables are derived from it. Whoever changes names, aliases
 * or triples must update these tables or call `_forgetTables`, or later searches answer from the
 * old state.
 */
export class TavrinKb {
  private _lookup: EntityLookup
  /**
   * Built by the first `addTriple` and extended by the next ones, so a long import doesn't scan
   * all triples for each line.
   */
  private _duplicates?: DuplicateLookup
  private _degrees?: Map<string, number>
  /**
   * Outlives `_forgetTables`, because this class only ever adds predicates to the data.
   */
  private _predicates?: Set<string>
  private _defaultType?: string

  constructor(
    readonly root: string,
    readonly data: KbData,
  ) {
    this._lookup = new EntityLookup(data.entities)
  }

  get id(): string {
    return this.data.id
  }

  get name(): string {
    return this.data.name
  }

  get entities(): Entity[] {
    return this.data.entities
  }

  get triples(): Triple[] {
    return this.data.triples
  }

  file(): string {
    return kbFile(this.root, this.id)
  }

  summary(): TavrinKbSummary {
    const { id, name, desc, createdAt, updatedAt, entities, triples, predicates } = this.data
    const counts = { entities: entities.length, triples: triples.length, predicates: predicates.length }
    return { id, name, desc: desc ?? '', createdAt, updatedAt, ...counts, file: this.file() }
  }

  async save(now = Date.now()): Promise<TavrinKbSummary> {
    // Stamped before writing, so that the file and the returned summary show the same time.
    this.data.updatedAt = now
    await writeJsonFile(this.file(), this.data)
    return this.summary()
  }

  entityById(id: string): Entity | undefined {
    return this._lookup.byId(id)
  }

  /** By id, else by name, else by alias. */
  findEntity(reference: unknown): Entity | undefined {
    const text = trimmed(reference)
    return text ? (this._lookup.byId(text) ?? this._lookup.byName(text)) : undefined
  }

  /**
   * `role` goes into the message only, to tell which of two references failed, as in
   * `mergeEntities`.
   */
  requireEntity(reference: unknown, role = ''): Entity {
    const entity = this.findEntity(reference)
    if (!entity) throw new Error(`未找到${role}实体「${trimmed(reference)}」`)
    return entity
  }

  /**
   * The type is for a new entity; one that is found keeps its own.
   */
  ensureEntity(reference: string, type?: unknown): Entity {
    return this.findEntity(reference) ?? this._addEntity(reference, type)
  }

  degreeOf(id: string): number {
    // Counted for all entities at once, then kept until the triples change.
    this._degrees ??= degreeMap(this.triples)
    return this._degrees.get(id) ?? 0
  }

  entityView({ id, name, type, aliases, props, desc, createdAt, updatedAt }: Entity): EntityView {
    const optional = { aliases: aliases ?? [], props: props ?? {}, desc: desc ?? '' }
    return { id, name, type, ...optional, degree: this.degreeOf(id), createdAt, updatedAt }
  }

  /**
   * `oText` is what to show in either case: the object's name, or the literal where `o` is empty.
   * A weight that is missing or 0 is shown as 1.
   */
  tripleView({ id, s, p, o, lit, weight, source, note, createdAt }: Triple): TripleView {
    const object = o ? this.entityById(o) : undefined
    return {
      id,
      s,
      sName: this.entityById(s)?.name ?? '',
      p,
      o: o ?? '',
      oName: object?.name ?? '',
      lit: lit ?? '',
      oText: object?.name ?? lit ?? '',
      weight: weight || 1,
      source: source ?? '',
      note: note ?? '',
      createdAt,
    }
  }

  /**
   * Found by its name, an entity only gains: empty values clear nothing. Under its id it is edited, and each member that
   * is given replaces what was there.
   */
  upsertEntity(input: EntityInput): { entity: Entity; created: boolean } {
    // Needed for an edit too, since `_clearGiven` takes the entity's name from it.
    const name = trimmed(input.name)
    if (!name) throw new Error('实体名称不能为空')
    const edited = this.entityById(trimmed(input.id))
    // Clearing first turns the merging in `_enrich` into replacing. Given the alias C, an entity
    // with A and B ends with C alone if it was named by id, but with A, B and C if it was found by
    // name.
    if (edited) this._clearGiven(edited, input)
    const found = edited ?? this.findEntity(name)
    // A given id is kept only if it has the form of an entity id; otherwise a fresh one is made.
    const entity = found ?? this._addEntity(name, input.type, isEntityId(input.id) ? trimmed(input.id) : undefined)
    this._enrich(entity, input)
    return { entity, created: !found }
  }

  private _clearGiven(entity: Entity, { name, type, desc, aliases, props }: EntityInput): void {
    entity.name = trimmed(name)
    // An entity keeps some type: an empty one that is given leads to the default, as `_enrich`
    // then adds nothing.
    if (type !== undefined) entity.type = defaultType()
    if (desc !== undefined) entity.desc = ''
    if (aliases !== undefined) entity.aliases = []
    if (props !== undefined) entity.props = {}
    // The lookup still knows the old name and aliases, so it is rebuilt before `_enrich` notes new
    // ones.
    this._forgetTables()
  }

  private _enrich(entity: Entity, { type, desc, aliases, props }: EntityInput): void {
    entity.type = firstText(type) || entity.type
    entity.desc = firstText(desc) || entity.desc
    if (aliases) this._addAliases(entity, Array.isArray(aliases) ? aliases : String(aliases).split(LIST_SEPARATOR))
    // Props that are no object, such as a text, are passed over, and so are blank keys.
    for (const [key, value] of Object.entries(typeof props === 'object' ? (props ?? {}) : {})) {
      if (key.trim()) entity.props = { ...entity.props, [key.trim()]: trimmed(value) }
    }
    entity.updatedAt = Date.now()
  }

  removeEntity(reference: unknown) {
    const entity = this.requireEntity(reference)
    const before = this.triples.length
    // This puts a new array in place of the old one, so the tables are stale until `_dropEntity`
    // forgets them.
    this.data.triples = this.triples.filter(({ s, o }) => s !== entity.id && o !== entity.id)
    this._dropEntity(entity)
    return { removed: true, name: entity.name, triplesRemoved: before - this.triples.length }
  }

  mergeEntities(sourceReference: unknown, targetReference: unknown) {
    const source = this.requireEntity(sourceReference, '源')
    const target = this.requireEntity(targetReference, '目标')
    // Compares the entities found, not the references, so an id and an alias of the same entity
    // are refused as well.
    if (source === target) throw new Error('源实体与目标实体相同，无需合并')
    let triplesRepointed = 0
    for (const triple of this.triples) {
      for (const end of ['s', 'o'] as const) {
        if (triple[end] !== source.id) continue
        triple[end] = target.id
        // Counts ends, not triples: a relation of the source to itself adds 2.
        triplesRepointed++
      }
    }
    // Whoever asks for the source by its old name or alias is led to the target from now on.
    this._addAliases(target, [source.name, ...(source.aliases ?? [])])
    if (!trimmed(target.desc) && trimmed(source.desc)) target.desc = source.desc
    // The target's own values win, and only blank ones are filled. In a Map, a key such as
    // `constructor` finds nothing inherited.
    const own = new Map(Object.entries(target.props ?? {}))
    for (const [key, value] of Object.entries(source.props ?? {})) {
      if (!trimmed(own.get(key))) target.props = { ...target.props, [key]: trimmed(value) }
    }
    target.updatedAt = Date.now()
    const said = new Set<string>()
    // Repointing can make two triples alike: with A uses X and B uses X, merging B into A leaves
    // two of A uses X. The first in order stays. `add` returns the set, which is truthy, so one
    // expression both notes and keeps.
    this.data.triples = this.triples.filter(triple => {
      const statement = `${triple.s}\n${sayingOf(triple)}`
      return !said.has(statement) && said.add(statement)
    })
    // Only now does no triple point to the source any more.
    this._dropEntity(source)
    return { ok: true, src: source.name, dst: target.name, triplesRepointed }
  }

  /** One that says the same as a stored one updates that. Entities that it names are made. */
  addTriple(input: TripleInput) {
    // Throws before any entity is made, so a refused input leaves nothing behind.
    const { subjectName, p, objectName, lit } = statementIn(input)
    const subject = this.ensureEntity(subjectName, input.sType)
    const object = objectName ? this.ensureEntity(objectName, input.oType) : undefined
    // 0 stands for no usable weight, as with `abc` or an empty text: a new triple then gets 1, and
    // a known one keeps what it has.
    const weight = weightOf(input.weight)
    const now = Date.now()
    const triple: Triple = {
      id: uid('t_'),
      s: subject.id,
      p,
      o: object?.id ?? '',
      lit,
      weight: weight > 0 ? weight : 1,
      source: trimmed(input.source),
      note: trimmed(input.note),
      createdAt: now,
      updatedAt: now,
    }
    this._duplicates ??= new DuplicateLookup(this.triples)
    const known = this._duplicates.find(triple)
    if (known) {
      known.weight = weight || known.weight
      // Sources add up: `甲；乙` and `乙；丙` become `甲；乙；丙`. A note is replaced instead, unless the new
      // one is empty.
      known.source = withSource(known.source, triple.source)
      known.note = triple.note || known.note
      known.updatedAt = now
    } else {
      this.triples.push(triple)
      this._duplicates.add(triple)
      // Only a new triple changes degrees; an update of a known one leaves its ends alone.
      this._degrees = undefined
      this._registerPredicate(p)
    }
    return { triple: known ?? triple, created: !known, sName: subject.name, oName: object?.name ?? lit }
  }

  updateTriple(id: unknown, patch: TriplePatch): Triple {
    const triple = this._requireTriple(id)
    const [s, p, o, lit] = [patch.s, patch.p, patch.o, patch.lit].map(trimmed)
    // Checked before anything is written: emptying the literal of a triple without an object
    // entity would leave it saying nothing.
    if (!triple.o && !o && patch.lit !== undefined && !lit) throw new Error(NO_OBJECT)
    triple.p = p || triple.p
    triple.weight = weightOf(patch.weight) || triple.weight
    // Unlike the predicate and the weight, source and note can be cleared by an empty text; only
    // `undefined` leaves them.
    if (patch.source !== undefined) triple.source = trimmed(patch.source)
    if (patch.note !== undefined) triple.note = trimmed(patch.note)
    if (s) triple.s = this.ensureEntity(s).id
    // Object and literal exclude each other, so setting one empties the other.
    if (o) Object.assign(triple, { o: this.ensureEntity(o).id, lit: '' })
    if (lit) Object.assign(triple, { o: '', lit })
    triple.updatedAt = Date.now()
    this._registerPredicate(trimmed(triple.p))
    // New ends or words change both the degrees and what counts as a duplicate.
    this._forgetTables()
    return triple
  }

  removeTriple(id: unknown) {
    // `_requireTriple` throws for an unknown id, so `indexOf` can't give -1, with which `splice`
    // would remove the last triple.
    this.triples.splice(this.triples.indexOf(this._requireTriple(id)), 1)
    this._forgetTables()
    return { removed: true }
  }

  private _requireTriple(id: unknown): Triple {
    const wanted = trimmed(id)
    const triple = this.triples.find(each => each.id === wanted)
    if (!triple) throw new Error('未找到该三元组')
    return triple
  }

  private _addEntity(name: string, typeHint: unknown, id = uid('e_')): Entity {
    const now = Date.now()
    this._defaultType ??= defaultType()
    const type = trimmed(typeHint) || this._defaultType
    const entity = { id, name, type, aliases: [], props: {}, desc: '', createdAt: now, updatedAt: now }
    this._lookup.add(entity)
    return entity
  }

  /**
   * Callers first remove or repoint the entity's triples, and the entity must still be in the
   * list.
   */
  private _dropEntity(entity: Entity): void {
    this.entities.splice(this.entities.indexOf(entity), 1)
    this._forgetTables()
  }

  private _addAliases(entity: Entity, aliases: unknown[]): void {
    entity.aliases ??= []
    // The empty text and the entity's own name count as taken from the start. For an entity X, the
    // aliases X, Y, Y add just one Y.
    const taken = new Set(['', entity.name, ...entity.aliases].map(normKey))
    for (const alias of aliases) {
      if (!taken.has(normKey(alias))) entity.aliases.push(trimmed(alias))
      taken.add(normKey(alias))
    }
    this._lookup.noteAliases(entity)
  }

  /**
   * Names are compared by `normKey`, and the spelling that came first stays in the list.
   */
  private _registerPredicate(name: string): void {
    this._predicates ??= new Set(this.data.predicates.map(predicate => normKey(predicate.name)))
    const key = normKey(name)
    if (!key || this._predicates.has(key)) return
    this._predicates.add(key)
    this.data.predicates.push({ name, desc: '', inverse: '', createdAt: Date.now() })
  }

  private _forgetTables(): void {
    // The lookup is rebuilt at once because each search needs it; the other two wait until they
    // are asked for.
    this._lookup = new EntityLookup(this.entities)
    this._duplicates = undefined
    this._degrees = undefined
  }
}

function statementIn(input: TripleInput) {
  const subjectName = firstText(input.s, input.subject)
  const p = firstText(input.p, input.predicate)
  const objectName = firstText(input.o, input.object)
  // An object beats a literal: `{ o: 'B', lit: '5' }` gives an empty `lit`, so a new triple never
  // carries both.
  const lit = objectName ? '' : firstText(input.lit, input.literal, input.value)
  if (!subjectName) throw new Error('主语不能为空')
  if (!p) throw new Error('关系（谓词）不能为空')
  if (!objectName && !lit) throw new Error(NO_OBJECT)
  return { subjectName, p, objectName, lit }
}

/** Every source of a triple once. */
const withSource = (known: string, more: string): string =>
  [...new Set([...trimmed(known).split(SOURCE_SEPARATOR), ...more.split(SOURCE_SEPARATOR)])]
    .filter(Boolean)
    .join(SOURCE_SEPARATOR)

/** 0 for what is no number that a file could hold. */
const weightOf = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : 0)
