/** What `usage-text.ts` says, for English users and their models. */
export const englishUsageText = (root: string, cli: string): string => `---
name: tavrin
description: Tavrin, a small private wiki of triples (on this computer, without a database). Keeps people, organisations, equipment, processes and rules with the relations between them, finds neighbours over several hops and the shortest path between two, merges duplicates and draws graphs. For requests about triples, knowledge graphs, a wiki, entities and their relations, neighbors, shortest path.
---

# Tavrin (knowledge bases of triples)

This skill comes with the application and runs on this computer alone: it costs no tokens and needs neither a network nor a database.

Data folder: \`${root}\`

Script: \`${cli}\`

## When to use it

- When the user asks how things are related (who is responsible for what, which faults a machine has and who mends them, which rules bind a process), look here before you read documents.
- When the user wants to keep relations from a document as a graph, write them with \`add\`, in batches.
- When a document needs a picture of a graph, the user exports it as PNG or PDF from the Graph tab of the window "Triple knowledge bases".

## How to call it (with run_script; with node as the script, pass this one in args)

\`\`\`json
${JSON.stringify({ script: 'node', args: [cli, 'list'] })}
\`\`\`

Where run_script takes only the path of a script, give it this one, with its arguments in args:

\`\`\`json
${JSON.stringify({ script: cli, args: ['search', '--kb', 'Project A', '--q', 'crane', '--limit', '20'] })}
\`\`\`

## Commands (all answer JSON)

| Command | What it does | Example |
|---|---|---|
| \`list\` | Lists all bases, with their numbers of entities and triples | \`list\` |
| \`create --name NAME [--desc TEXT]\` | Makes a base | \`create --name "Project A"\` |
| \`search --kb BASE --q WORDS [--limit 20]\` | Finds entities by name, alias, type, properties and description | \`search --kb "Project A" --q crane\` |
| \`triples --kb BASE [--q WORDS] [--limit 100]\` | Finds triples | \`triples --kb "Project A" --q operates\` |
| \`neighbors --kb BASE --entity ENTITY [--depth 2] [--dir both/out/in] [--pred RELATION1,RELATION2]\` | Neighbours over several hops | \`neighbors --kb "Project A" --entity Ann --depth 2\` |
| \`path --kb BASE --from A --to B [--max 4]\` | The shortest path between two | \`path --kb "Project A" --from Ann --to "Building 3"\` |
| \`detail --kb BASE --entity ENTITY\` | An entity's properties and relations | \`detail --kb "Project A" --entity "Crane 1"\` |
| \`add --kb BASE --s SUBJECT --p RELATION --o OBJECT [--lit TEXT] [--weight 1] [--source SOURCE]\` | Adds a triple, and entities that are missing | \`add --kb "Project A" --s Ann --p operates --o "Crane 1"\` |
| \`upsert --kb BASE --name ENTITY [--type TYPE] [--aliases a,b] [--desc TEXT]\` | Makes or changes an entity | \`upsert --kb "Project A" --name Ann --type Person\` |
| \`merge --kb BASE --src A --dst B\` | Makes one of two entities; the triples follow | \`merge --kb "Project A" --src "Ms Lee" --dst Ann\` |
| \`import --kb BASE --file PATH\` or \`--text "entity,relation,entity"\` | Imports csv, tsv, txt, json or ttl | \`import --kb "Project A" --file D:/data/relations.csv\` |
| \`export --kb BASE --format csv/json/ttl --out PATH\` | Exports | \`export --kb "Project A" --format json --out D:/data/relations.json\` |
| \`stats --kb BASE\` | Types, relations and the entities with the most of them | \`stats --kb "Project A"\` |
| \`graph --kb BASE [--focus ENTITY] [--depth 2] [--limit 200]\` | Nodes and links of a graph | \`graph --kb "Project A" --focus Ann\` |

## What can be imported

1. CSV or TSV with a heading (best):

\`\`\`
subject,predicate,object,weight,source,note
Ann,operates,Crane 1,1,Minutes,
Crane 1,stands at,Building 3,1,Site diary,south side
\`\`\`

2. Plain text in three columns: "entity,relation,entity" on each line.
3. JSON: \`{"entities":[{"name":"Ann","type":"Person"}],"triples":[{"s":"Ann","p":"operates","o":"Crane 1"}]}\`
4. RDF Turtle (.ttl): \`<Ann> <operates> <Crane1> .\`, also with \`@prefix\`.

## Rules

1. Name relations by **verbs**, always the same ones: operates, belongs to, stands at, contains, governs, depends on.
2. Before you write, look with \`search\` whether the entity is there already, under another name too. Join duplicates with \`merge\`.
3. Show the relations that you have found as "A —relation→ B", and say which base they come from.
4. When nothing is found, say that this base holds no such relation. Never make one up.
`
