/** Tables over one opened base, each built when it is first asked. Of several matches the first in the file counts. */
import { append, type Entity, normKey, type Triple } from './records'

export class EntityLookup {
  private _ids?: Map<string, Entity>
  /** Names and aliases lead to places in the list. */
  private _names?: Map<string, number>
  private readonly _aliases = new Map<string, number>()
  private readonly _places = new Map<Entity, number>()

  constructor(private readonly _entities: Entity[]) {}

  byId(id: string): Entity | undefined {
    if (!this._ids) {
      this._ids = new Map()
      for (const entity of this._entities.toReversed()) this._ids.set(entity.id, entity)
    }
    return this._ids.get(id)
  }

  byName(name: string): Entity | undefined {
    if (!this._names) {
      this._names = new Map()
      for (let place = 0; place < this._entities.length; place++) this._enter(place)
    }
    const key = normKey(name)
    const place = this._names.get(key) ?? this._aliases.get(key)
    return place === undefined ? undefined : this._entities[place]
  }

  add(entity: Entity): void {
    this._entities.push(entity)
    this._ids?.set(entity.id, entity)
    this._enter(this._entities.length - 1)
  }

  noteAliases(entity: Entity): void {
    const place = this._places.get(entity)
    if (place !== undefined) this._enter(place)
  }

  private _enter(place: number): void {
    const entity = this._entities[place]
    if (!this._names || !entity) return
    this._places.set(entity, place)
    keepFirst(this._names, entity.name, place)
    for (const alias of entity.aliases ?? []) keepFirst(this._aliases, alias, place)
  }
}

function keepFirst(places: Map<string, number>, name: string, place: number): void {
  const key = normKey(name)
  if (place < (places.get(key) ?? Number.POSITIVE_INFINITY)) places.set(key, place)
}

type Statement = Pick<Triple, 's' | 'p' | 'o' | 'lit'>

/** What triples of one subject share when they say the same. */
export const sayingOf = ({ p, o, lit }: Statement): string => `${normKey(p)}\n${o || `\n${normKey(lit)}`}`

/** Finds the triple that says the same as a new one. Only those of its subject are compared. */
export class DuplicateLookup {
  private readonly _unread = new Map<string, Triple[]>()
  private readonly _sayings = new Map<string, Map<string, Triple>>()

  constructor(triples: Triple[]) {
    for (const triple of triples) this.add(triple)
  }

  add(triple: Triple): void {
    append(this._unread, triple.s, triple)
  }

  find(statement: Statement): Triple | undefined {
    const unread = this._unread.get(statement.s)
    if (!unread) return undefined
    const sayings = this._sayings.get(statement.s) ?? new Map<string, Triple>()
    this._sayings.set(statement.s, sayings)
    for (const triple of unread.splice(0)) {
      const saying = sayingOf(triple)
      if (!sayings.has(saying)) sayings.set(saying, triple)
    }
    return sayings.get(sayingOf(statement))
  }
}

export function degreeMap(triples: Triple[]): Map<string, number> {
  const degrees = new Map<string, number>()
  for (const { s, o } of triples) {
    degrees.set(s, (degrees.get(s) ?? 0) + 1)
    if (o) degrees.set(o, (degrees.get(o) ?? 0) + 1)
  }
  return degrees
}
