/** The operations of an OpenAPI 3 or Swagger 2 document. References into it are followed; nothing is fetched. */
import { withoutEndSlash } from '../../shared/addresses'
import { fieldsOf, isRecord, listIn, textOrJson } from '../../shared/json'
import { optionsIn } from '../../shared/service-descriptions'
import { HTTP_METHODS, type OpenApiListing, type OpenApiOperation, type ToolParam } from '../../shared/tools'
import type { Schema } from '../../system/declared-values'
import { asText } from '../../system/util'
import { filledWithNull, follow, partSchema } from '../connections/external/mcp/schema'
import { describedAs, detailsIn, freeParamName, readPasted, typeIn } from './outside-params'
import { shortened } from './short-schemas'

/** A parameter that has no name yet by which a model can call it. */
type Outside = Omit<ToolParam, 'name'> & { orig: string }

interface Body {
  bodyType: string
  params: Outside[]
}

/** These are the client's own, or stand among the tool's headers. */
const IGNORED_HEADERS = ['accept', 'content-type', 'authorization']

const FORM = 'application/x-www-form-urlencoded'

/** As Swagger 2 calls them. */
const COLLECTION_STYLES: Record<string, Pick<ToolParam, 'style' | 'explode'>> = {
  multi: { style: 'form', explode: true },
  ssv: { style: 'spaceDelimited', explode: false },
  tsv: { style: 'tabDelimited', explode: false },
  pipes: { style: 'pipeDelimited', explode: false },
}

export function parseOpenApi(text: unknown): OpenApiListing {
  const document = fieldsOf(readPasted(text))
  if (!isRecord(document.paths)) {
    throw new Error('这不是 OpenAPI/Swagger 文档（缺少 paths 字段）。可以只粘贴 swagger.json / openapi.json 的完整内容')
  }
  const ops = Object.entries(document.paths).flatMap(([path, item]) =>
    operationsOf(document, path, resolved(document, item)),
  )
  if (ops.length === 0) throw new Error('这份文档里没有找到任何接口（paths 都是空的）')
  return { baseUrl: baseUrlOf(document), ops }
}

function baseUrlOf({ servers, host, schemes, basePath }: Schema): string {
  const url = serverIn(servers)
  if (url) return url
  return host ? `${listIn(schemes)[0] || 'http'}://${host}${withSlash(basePath)}` : ''
}

/** Some documents leave it out. */
const withSlash = (path: unknown): string => asText(path).replace(/^(?=[^/])/, '/')

/** The first one, with the usual values of its variables. */
function serverIn(servers: unknown): string {
  const { url, variables } = fieldsOf(listIn(servers)[0])
  return asText(url).replace(/\{([^{}]+)\}/g, (whole, name) =>
    asText(fieldsOf(fieldsOf(variables)[name]).default ?? whole),
  )
}

const operationsOf = (document: Schema, path: string, item: Schema): OpenApiOperation[] =>
  HTTP_METHODS.flatMap(method => {
    const operation = item[method.toLowerCase()]
    if (!isRecord(operation)) return []
    const { summary, operationId, description } = operation
    // What an operation says of a parameter counts more than what its path does.
    const given = [...listIn(operation.parameters), ...listIn(item.parameters)].map(entry => resolved(document, entry))
    const parameters = given.filter(
      ({ name, in: place }, index) => !given.slice(0, index).some(other => other.name === name && other.in === place),
    )
    const { bodyType, params } = bodyOf(document, operation, parameters)
    // Whoever replaces a record is asked for its number twice, and the request repeats it.
    const isRepeated = ({ orig }: Outside) =>
      method === 'PUT' && parameters.some(({ name, in: place }) => place === 'path' && name === orig)
    const fields = params.map(param => (isRepeated(param) ? { ...param, required: false } : param))
    const own = serverIn(operation.servers ?? item.servers)
    const base = baseUrlOf(document)
    const server = own && withoutEndSlash(URL.parse(own, base)?.href ?? own)
    // Without a host it is only the rest of an address.
    const basePath = [server || base || withSlash(document.basePath)].find(address => /^\.{0,2}\/(?!\/)./.test(address))
    return {
      method,
      path,
      name: asText(summary || operationId || `${method} ${path}`).slice(0, 60),
      description: asText(description || summary).slice(0, 300),
      params: named([...parameters.flatMap(parameter => parameterOf(document, parameter)), ...fields]),
      // Empty for an operation without a body.
      bodyType,
      ...answerOf(document, operation),
      ...(basePath ? { basePath } : server && { server }),
    }
  })

/** What a node stands for. A reference that leads nowhere, or round in a circle, stands for nothing. */
function resolved(document: Schema, node: unknown): Schema {
  const seen = new Set<string>()
  let { $ref, ...known } = fieldsOf(node)
  while (typeof $ref === 'string' && $ref.startsWith('#') && !seen.has($ref)) {
    seen.add($ref)
    const { $ref: next, ...target } = fieldsOf(follow(document, $ref))
    known = { ...target, ...known }
    $ref = next
  }
  return known
}

/** Hundreds of operations share a schema, which may be long. */
const known = new WeakMap<object, Schema>()

function schemaIn(document: Schema, part: unknown): Schema {
  const { $ref, ...beside } = fieldsOf(part)
  const target = typeof $ref === 'string' && Object.keys(beside).length === 0 ? follow(document, $ref) : undefined
  const schema = (isRecord(target) && known.get(target)) || partSchema(document, part)
  if (isRecord(target)) known.set(target, schema)
  return schema
}

/** A parameter of Swagger 2 is its own schema. */
const withoutPlace = ({ name: _, in: _place, required: _needed, collectionFormat: _form, ...schema }: Schema) => schema

function parameterOf(document: Schema, parameter: Schema): Outside[] {
  const { name, in: place = 'query', schema, content, style, explode, collectionFormat } = parameter
  const orig = asText(name)
  if (!orig || (place !== 'path' && place !== 'query' && place !== 'header' && place !== 'cookie')) return []
  if (place === 'header' && IGNORED_HEADERS.includes(orig.toLowerCase())) return []
  const inside = fieldsOf(Object.values(fieldsOf(content))[0]).schema
  const declared = schemaIn(document, schema ?? inside ?? withoutPlace(parameter))
  // In Swagger 2 lists are separated by commas unless something else is said.
  const isOld = !schema && !content && declared.type === 'array'
  const written = isOld ? (COLLECTION_STYLES[asText(collectionFormat)] ?? { explode: false }) : {}
  return [
    {
      ...outside(orig, declared, parameter),
      place,
      ...written,
      ...(style !== undefined && { style: asText(style) }),
      ...(content !== undefined && { style: 'json' }),
      ...(explode !== undefined && { explode: Boolean(explode) }),
    },
  ]
}

function bodyOf(document: Schema, operation: Schema, parameters: readonly Schema[]): Body {
  const { requestBody, consumes = document.consumes } = operation
  const whole = parameters.find(({ in: place }) => place === 'body')
  const fields = parameters.filter(({ in: place }) => place === 'formData')
  if (fields.length > 0) {
    const isUpload = fields.some(({ type }) => type === 'file') || listIn(consumes).includes('multipart/form-data')
    const params = fields.map((field): Outside => {
      const schema =
        field.type === 'file' ? { type: 'string', format: 'binary' } : schemaIn(document, withoutPlace(field))
      return { ...outside(asText(field.name), schema, field), place: 'field' }
    })
    return { bodyType: isUpload ? 'multipart/form-data' : FORM, params }
  }
  if (whole) {
    const type = listIn(consumes).map(asText)
    return contentOf(document, chosenType(type) ?? 'application/json', whole, {}, whole)
  }
  const body = resolved(document, requestBody)
  const content = fieldsOf(body.content)
  const bodyType = chosenType(Object.keys(content))
  if (!bodyType) return { bodyType: '', params: [] }
  const { schema, encoding } = fieldsOf(content[bodyType])
  return contentOf(document, bodyType, { schema }, fieldsOf(encoding), body)
}

/** What it answers when all went well. */
function answerOf(document: Schema, { responses }: Schema): Pick<OpenApiOperation, 'answer'> {
  const [, response] = Object.entries(fieldsOf(responses)).find(([status]) => /^(?:2|default)/.test(status)) ?? []
  const { content, schema } = resolved(document, response)
  const [, written] = Object.entries(fieldsOf(content)).find(([type]) => type.includes('json')) ?? []
  const declared = schemaIn(document, fieldsOf(written).schema ?? schema)
  return declared.properties || declared.items ? { answer: shortened(declared) } : {}
}

/** JSON is what keeps most of a value. */
const chosenType = (types: readonly string[]): string | undefined =>
  [/^application\/json\b/, /json/, /x-www-form-urlencoded/, /multipart/, /^text\/plain/, /./]
    .map(wanted => types.find(type => wanted.test(type)))
    .find(Boolean)

/** The fields of a record are parameters of their own. Anything else is one parameter: a list, a text, a file. */
function contentOf(document: Schema, type: string, { schema }: Schema, encoding: Schema, about: Schema): Body {
  // "application/*+json" stands for a family.
  const bodyType = type.includes('*') ? 'application/json' : type
  const declared = schemaIn(document, schema)
  const properties = Object.entries(fieldsOf(declared.properties)).filter(([, field]) => !fieldsOf(field).readOnly)
  const hasFields = declared.type === 'object' && properties.length > 0 && /json|form/.test(bodyType)
  if (!hasFields) {
    const desc = about.description || declared.description || '请求体'
    const isFile = !/json|form|xml|text/.test(bodyType)
    // Of another kind of text nobody but the caller knows how it is written.
    const text = { type: 'string', description: declared.description }
    const whole = isFile ? { type: 'string', format: 'binary' } : /json|form/.test(bodyType) ? declared : text
    return { bodyType, params: [{ ...outside('body', whole, { ...about, description: desc }), place: 'body' }] }
  }
  const nulls = filledWithNull(resolved(document, schema), declared)
  const params = properties.map(([name, property]): Outside => {
    const { style, explode } = fieldsOf(encoding[name])
    const required = listIn(declared.required).includes(name)
    return {
      ...outside(name, fieldsOf(property), { required }),
      place: 'field',
      ...(nulls.includes(name) && { orNull: true }),
      ...(style !== undefined && { style: asText(style), explode: explode !== false }),
    }
  })
  return { bodyType, params }
}

function outside(orig: string, schema: Schema, { description, required }: Schema): Outside {
  const isFile = [schema, fieldsOf(schema.items)].some(
    ({ format, contentMediaType, contentEncoding }) => format === 'binary' || (contentMediaType && !contentEncoding),
  )
  // Whoever names a file of this machine in a document would be sent it.
  const { default: usual = '' } = isFile ? {} : schema
  const usualText = textOrJson(usual)
  const notes = [isFile && '（填本机文件的完整路径）', usualText && `（默认 ${usualText}）`]
  const said = [description || schema.description, ...notes].filter(Boolean).join('')
  return {
    orig,
    type: typeIn(schema),
    desc: describedAs(orig, said),
    required: Boolean(required),
    default: usual ?? '',
    options: isFile ? [] : optionsIn(schema),
    ...(isFile ? { isFile } : detailsIn(shortened(schema))),
  }
}

function named(found: readonly Outside[]): ToolParam[] {
  const params: ToolParam[] = []
  for (const each of found) {
    const isSecond = params.some(({ orig }) => orig === each.orig)
    const desc = isSecond ? `请求体里的 ${each.orig}${each.desc && `：${each.desc}`}` : each.desc
    params.push({ name: freeParamName(each.orig, params), ...each, desc })
  }
  return params
}
