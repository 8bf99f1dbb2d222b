/** The operations of an OpenAPI 3 or Swagger 2 document. References into it are followed; nothing is fetched. */
import { fieldsOf, isRecord, listIn } from '../../shared/json'
import { HTTP_METHODS, type OpenApiListing, type OpenApiOperation, type ToolParam } from '../../shared/tools'
import { asText } from '../../system/util'
import { follow, type Schema } from '../connections/external/mcp/schema'
import { freeParamName, normalizeType, readPasted, sanitizeParamName } from './outside-params'

type Candidate = Pick<ToolParam, 'type' | 'desc' | 'required'> & { orig: string }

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
  const { url } = fieldsOf(listIn(servers)[0])
  if (url) return asText(url)
  return host ? `${listIn(schemes)[0] || 'http'}://${host}${asText(basePath)}` : ''
}

const operationsOf = (document: Schema, path: string, item: Schema): OpenApiOperation[] =>
  HTTP_METHODS.flatMap(method => {
    const operation = item[method.toLowerCase()]
    if (!isRecord(operation)) return []
    const { summary, operationId, description, parameters, requestBody } = operation
    const content = fieldsOf(resolved(document, requestBody).content)
    const body = fieldsOf(content['application/json'] ?? Object.values(content)[0])
    return {
      method,
      path,
      name: asText(summary || operationId || `${method} ${path}`).slice(0, 60),
      description: asText(description || summary).slice(0, 300),
      params: paramsOf([
        ...[...listIn(parameters), ...listIn(item.parameters)].flatMap(entry => parameterOf(document, entry)),
        ...propertiesOf(document, body.schema),
      ]),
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

function parameterOf(document: Schema, entry: unknown): Candidate[] {
  const { name, in: place, schema, type, description, required } = resolved(document, entry)
  if (place === 'body') return propertiesOf(document, schema)
  if (!name) return []
  return [candidate(asText(name), resolved(document, schema).type ?? type, description, required)]
}

/** A schema, and those that it is put together from. */
function partsOf(document: Schema, schema: unknown, seen = new Set<unknown>()): Schema[] {
  if (seen.has(schema)) return []
  seen.add(schema)
  const own = resolved(document, schema)
  return [own, ...listIn(own.allOf).flatMap(part => partsOf(document, part, seen))]
}

function propertiesOf(document: Schema, schema: unknown): Candidate[] {
  const parts = partsOf(document, schema)
  const required = parts.flatMap(part => listIn(part.required))
  return parts
    .flatMap(part => Object.entries(fieldsOf(part.properties)))
    .map(([key, value]) => {
      const { type, properties, description } = Object.assign({}, ...partsOf(document, value).reverse())
      return candidate(key, type ?? (properties && 'object'), description, required.includes(key))
    })
}

const candidate = (orig: string, type: unknown, description: unknown, required: unknown): Candidate => ({
  orig,
  type: normalizeType(type),
  desc: asText(description).slice(0, 120),
  required: Boolean(required),
})

function paramsOf(candidates: readonly Candidate[]): ToolParam[] {
  const params: ToolParam[] = []
  for (const each of candidates) {
    const name = sanitizeParamName(each.orig, params.length)
    // Of every Chinese name only "_" is left, and they are not all the same parameter.
    const isTaken = params.some(other => other.orig === each.orig || (other.name === name && name !== '_'))
    if (!isTaken) params.push({ name: freeParamName(each.orig, params), ...each, default: '', options: [] })
  }
  return params
}
