// What a device says in `metadata` or `source`, beside the columns of a row, is kept as it came, for whoever reads it
// later: a page, the till or the cloud. So each of these fields has to be read somewhere.
import { parseSync } from 'vite';
import { asRecord, isRecord, type JsonRecord, snakeCase } from '#lib/values.ts';
import { NOT_READ } from '../../cloud/contract/words.ts';
import type { Sources } from '../sources.ts';
import { keyOf, walk } from '../syntax.ts';

type Schemas = Record<string, JsonRecord>;

/** By name, where each stands. `records` has the shapes that others refer to. */
function detailsIn(shapes: Schemas, records: Schemas): Map<string, string> {
  const found = new Map<string, string>();
  const seen = new Set<JsonRecord>();
  function visit(schema: JsonRecord, path: string): void {
    if (seen.has(schema)) return;
    seen.add(schema);
    for (const [name, value] of Object.entries(asRecord(schema.properties))) {
      const field = asRecord(value);
      if (field.readOnly || field.writeOnly || String(field.description).includes(NOT_READ)) continue;
      if (/\.(metadata|source)\b/.test(path)) found.set(name, `${path}.${name}`);
      visit(field, `${path}.${name}`);
    }
    for (const part of [schema.items, schema.anyOf, schema.allOf].flat()) if (isRecord(part)) visit(part, path);
    if (typeof schema.$ref === 'string') visit(records[schema.$ref.split('/').at(-1) ?? ''] ?? {}, path);
  }
  for (const [name, shape] of Object.entries(shapes)) visit(shape, name);
  return found;
}

/** `row.name`, but not `row.name = …`; 'name' and '$.name', but not as a key. */
const READ = /\.(\w+)\b(?!\s*=[^=>])|['"`](\w+)['"`](?!\s*:)/g;

/** `{ name }` reads a field where it takes an object apart, and writes one where it makes one. */
function takenOutIn(file: string, source: string): Set<string> {
  const names = new Set<string>();
  walk(parseSync(file, source).program, (node) => {
    for (const each of node.type === 'ObjectPattern' ? node.properties : [])
      if (each.type === 'Property') names.add(keyOf(each.key));
  });
  return names;
}

/** Of the `shapes` of uploads, the fields that no source reads. */
export function findUnreadDetails(shapes: Schemas, records: Schemas, sources: Sources): string[] {
  const read = new Set<string>();
  for (const source of Object.values(sources))
    for (const [, field = '', text] of source.matchAll(READ)) read.add(text ?? field);
  // Devices write some names in both styles.
  const spellings = (name: string) => [name, snakeCase(name)];
  const isRead = (name: string) => spellings(name).some((each) => read.has(each));

  const rare = [...detailsIn(shapes, records)].filter(([name]) => !isRead(name));
  const words = new RegExp(`\\b(${rare.flatMap(([name]) => spellings(name)).join('|')})\\b`);
  for (const [file, source] of rare.length > 0 ? Object.entries(sources) : [])
    if (words.test(source)) for (const name of takenOutIn(file, source)) read.add(name);
  return rare.filter(([name]) => !isRead(name)).map(([, path]) => `${path} is read by nothing`);
}
