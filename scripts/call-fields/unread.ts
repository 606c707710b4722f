// Fields that a call declares and that nothing reads: whoever sends one is told that it was saved.
import { posix } from 'node:path';
import { openProject, unwrapped } from '../db-handles/project.ts';
import type { Sources } from '../sources.ts';
import { isFunction, keyOf, type Node, walk } from '../syntax.ts';
import { createReading, type Reads } from './reads.ts';

/** The fields of an object with those of their own. */
interface Fields extends Map<string, Fields> {}

/**
 * A piece of syntax together with the file it stands in. The file goes along because the names
 * inside the node have to be looked up from there.
 */
interface Place {
  file: string;
  node: Node;
}

/** In a declaration, what is known to be read by nobody here. */
const LEFT_ALONE = 'leftAlone';

/** Has what each kind of upload says, and beside that the handlers under the names of their kinds. */
const PUSH = 'cloud/sync/push';

/** Each call passes through this. */
const EVERY_CALL = { file: 'cloud/api.ts', name: 'prepare' };

/** `columnsOf` gives the columns that people fill in of a table. */
export function findUnreadFields(sources: Sources, columnsOf: (table: string) => string[]): string[] {
  const project = openProject(sources);
  const constants = new Map<string, Node>();
  const routes = new Map<string, Place>();
  const declared = new Map<string, Place>();

  for (const { file, program } of project.modules.values()) {
    for (const statement of program.body) {
      const declaration = statement.type === 'ExportNamedDeclaration' ? statement.declaration : statement;
      for (const { id, init } of declaration?.type === 'VariableDeclaration' ? declaration.declarations : [])
        if (id.type === 'Identifier' && init) constants.set(`${file} ${id.name}`, init);
    }
    // A call is known by a key such as `POST /sales`: capitals, a space, a slash. In a file
    // `calls.ts` it is the declaration, elsewhere the route, and the equal key joins the two
    // later. Where a key comes twice on one side, the later one stands.
    walk(program, (node) => {
      if (node.type !== 'Property' || !/^[A-Z]+ \//.test(keyOf(node.key))) return;
      (file.endsWith('/calls.ts') ? declared : routes).set(keyOf(node.key), { file, node: node.value });
    });
  }

  // The file's own variables go first, then the search follows the link of the name from file to
  // file. Null means that it led to no variable with a value.
  function constantOf(file: string, name: string): Place | null {
    const node = constants.get(`${file} ${name}`);
    const link = project.modules.get(file)?.links.get(name);
    if (node) return { file, node };
    return link && link.file !== file ? constantOf(link.file, link.name) : null;
  }

  /** Those that somebody wrote down by name. The columns of a row are known by their table. */
  function fieldsIn({ file, node }: Place, isLeftAlone: boolean, seen: readonly Node[] = []): Fields {
    // `seen` has the nodes on the way down to this one, not all that were visited. So two fields
    // can share a schema and both get its fields, while a schema that contains itself ends in an
    // empty map.
    const fieldsOf = (inner: Node, from = file) => fieldsIn({ file: from, node: inner }, isLeftAlone, [...seen, node]);
    const joined = (nodes: Node[]): Fields => new Map(nodes.flatMap((each) => [...fieldsOf(each)]));
    if (seen.includes(node)) return new Map();
    switch (node.type) {
      case 'Identifier': {
        const constant = constantOf(file, node.name);
        return constant && !isFunction(constant.node) ? fieldsOf(constant.node, constant.file) : new Map();
      }
      case 'CallExpression': {
        // A wrapper has the fields of its arguments: `optional(object({ a: text }))` gives `a`.
        if (keyOf(node.callee) !== LEFT_ALONE) return joined(node.arguments);
        // What is set aside is skipped, or read with the flag off again, so that one `leftAlone`
        // inside another stays skipped. Without an argument the node itself is taken, which is in
        // `seen` by then and gives no fields.
        return isLeftAlone ? fieldsIn({ file, node: node.arguments[0] ?? node }, false, [...seen, node]) : new Map();
      }
      case 'SpreadElement':
        return fieldsOf(node.argument);
      case 'ArrayExpression':
        return joined(node.elements.filter((each) => each !== null));
      case 'ObjectExpression':
        return new Map(
          node.properties.flatMap((each) =>
            each.type === 'SpreadElement' ? [...fieldsOf(each)] : [[keyOf(each.key), fieldsOf(each.value)] as const],
          ),
        );
      default:
        return new Map();
    }
  }

  /** Follows the call through whatever its route is made of. */
  function readsOf(entries: Place[]): Reads {
    // Made anew for each set of entries, as a name that one route reads says nothing about
    // another. `follow` fills it, so it is complete once the last entry is through.
    const reads: Reads = { body: new Set(), query: new Set(), whole: new Set(), keepsRest: false };
    const follow = createReading(project, (file, name) => constantOf(file, name)?.node, columnsOf, reads);
    const seen = new Set<Node>();
    // Goes through functions, calls, objects and names, and hands the functions it meets to
    // `follow`. `seen` lasts over all entries: a helper that two of them use is followed once, and
    // a circle of references comes to an end.
    function enter(place: Place): void {
      const { file } = place;
      const node = unwrapped(place.node);
      if (seen.has(node)) return;
      seen.add(node);
      if (isFunction(node)) {
        follow({ file, node }, ['call', 'call']);
        // const markAs = (stage) => (call) => …
        if (node.body) enter({ file, node: node.body });
      } else if (node.type === 'CallExpression')
        for (const each of [node.callee, ...node.arguments]) enter({ file, node: each });
      else if (node.type === 'ObjectExpression')
        for (const each of node.properties)
          enter({ file, node: each.type === 'Property' ? each.value : each.argument });
      else if (node.type === 'Identifier') {
        const found = project.find({ file, name: node.name }) ?? constantOf(file, node.name);
        if (found) enter(found);
      }
    }
    const shared = project.find(EVERY_CALL);
    if (shared) follow(shared, [undefined, 'call']);
    entries.forEach(enter);
    return reads;
  }

  // `said` is one flat set for all depths. Take `customer: { name, phone }`: with `customer` and
  // `name` in the set, the result is `customer.phone`. With `customer` alone, it counts as kept
  // whole and nothing is reported.
  function unread(fields: Fields, said: Set<string>, reads: Reads): string[] {
    if (reads.keepsRest) return [];
    return [...fields].flatMap(([name, inner]) => {
      if (!said.has(name)) return [name];
      // Where nothing of it is read by name, it is kept as it came.
      const isWhole = reads.whole.has(name) || ![...inner.keys()].some((each) => said.has(each));
      return isWhole ? [] : unread(inner, said, reads).map((each) => `${name}.${each}`);
    });
  }

  const faults: string[] = [];
  // Looks both ways. The declaration is read without the fields set aside, to find those that
  // nobody reads, and then with them: a field that turns up only the second time was set aside,
  // and is a fault if it is read after all.
  function compare(call: string, place: 'body' | 'query', declaration: Place, reads: Reads): void {
    const fields = fieldsIn(declaration, false);
    for (const field of unread(fields, reads[place], reads))
      faults.push(`${declaration.file} ${call}: ${field} is read by nothing`);
    for (const field of fieldsIn(declaration, true).keys())
      if (!fields.has(field) && reads[place].has(field))
        faults.push(`${declaration.file} ${call}: ${field} is read, so it is not ${LEFT_ALONE}`);
  }

  for (const [call, place] of declared) {
    const route = routes.get(call);
    // A declaration can be a name for a constant of another file. That file then takes over, for
    // the lookups and in the message.
    const { file, node } = (place.node.type === 'Identifier' && constantOf(place.file, place.node.name)) || place;
    if (!route || node.type !== 'ObjectExpression') continue;
    // Body and query are held against the same reads, so the route is followed once for both.
    const reads = readsOf([route]);
    for (const part of node.properties) {
      const place = part.type === 'Property' ? keyOf(part.key) : '';
      if (part.type === 'Property' && (place === 'body' || place === 'query'))
        compare(call, place, { file, node: part.value }, reads);
    }
  }

  const uploads = constants.get(`${PUSH}/calls.ts UPLOADS`);
  // The functions of the modules directly in this folder; a folder below it has another `dirname`.
  const everywhere = [...project.modules.values()]
    .filter(({ file }) => posix.dirname(file) === PUSH)
    .flatMap(({ file, functions }) => Array.from(functions.values(), (node) => ({ file, node })));
  for (const upload of uploads?.type === 'ObjectExpression' ? uploads.properties : []) {
    if (upload.type !== 'Property' || upload.value.type !== 'ObjectExpression') continue;
    const type = keyOf(upload.key);
    const payload = upload.value.properties.find((each) => each.type === 'Property' && keyOf(each.key) === 'payload');
    // For the type `sale` this finds a key like `cloud/sync/push/sales.ts sale`. With `.ts ` in
    // front, a name such as `resale` doesn't fit.
    const handler = [...constants.keys()].find((key) => key.startsWith(`${PUSH}/`) && key.endsWith(`.ts ${type}`));
    const entry = handler && constantOf(handler.split(' ')[0] ?? '', type);
    if (!entry || payload?.type !== 'Property') continue;
    // An upload is held against its own handler and these shared steps. With the other handlers
    // among the entries, a field that its own one ignores would pass as read.
    const general = everywhere.filter(({ file }) => /\/(push|apply)\.ts$/.test(file));
    const place = { file: `${PUSH}/calls.ts`, node: payload.value };
    compare(`an upload of ${type}`, 'body', place, readsOf([entry, ...general]));
  }
  const change = constants.get(`${PUSH}/calls.ts change`);
  if (change) compare('each upload', 'body', { file: `${PUSH}/calls.ts`, node: change }, readsOf(everywhere));
  return faults;
}
