// Finds the function behind a call, through imports, objects of functions and hooks.
import { posix } from 'node:path';
import { parseSync } from 'vite';
import type { Sources } from '../sources.ts';
import { type FunctionNode, isFunction, type Node, namesIn, walk } from '../syntax.ts';

/**
 * A name as it is known within one file. It may be a path with dots, such as rows.count for a
 * function in an object.
 */
interface Place {
  file: string;
  name: string;
}

/**
 * The file and name are those where the search ended, so they can differ from those at the call.
 */
export interface Declared extends Place {
  node: FunctionNode;
}

interface Module {
  file: string;
  program: Node & { type: 'Program' };
  functions: Map<string, FunctionNode>;
  /** What a name stands for that was declared elsewhere. */
  links: Map<string, Place>;
}

/**
 * Stands for the name in a link to a whole module. With `import * as rows`, find drops it and
 * looks up rows.count as plain count in the other file.
 */
const EVERYTHING = '*';

/**
 * Bounds the links that find follows in a row, so names that lead back to each other end in null.
 * Eight are followed, a ninth is not.
 */
const LONGEST_WAY = 8;

/**
 * From src/services/stock/sell.ts, "#db/queue.ts" gives src/db/queue.ts and "./rows.ts" gives
 * src/services/stock/rows.ts. No extension is added, so a specifier must carry it to match a key
 * of the sources.
 */
const resolve = (file: string, specifier: string): string =>
  specifier.startsWith('#') ? `src/${specifier.slice(1)}` : posix.join(posix.dirname(file), specifier);

export const unwrapped = (node: Node): Node => {
  if (node.type === 'AwaitExpression') return unwrapped(node.argument);
  return node.type === 'ParenthesizedExpression' || node.type === 'ChainExpression' ? unwrapped(node.expression) : node;
};

/** The file that `import('…')` loads, also where a function of this file does it. */
function loadedBy(node: Node, module: Module): string | null {
  const inner = unwrapped(node);
  if (inner.type === 'ImportExpression') {
    return inner.source.type === 'Literal' ? resolve(module.file, String(inner.source.value)) : null;
  }
  if (inner.type !== 'CallExpression' || inner.callee.type !== 'Identifier') return null;
  // Covers `const load = () => import('…')`: a call of load() counts as the import when the body
  // is a single expression. A body in braces isn't looked into.
  const body = module.functions.get(inner.callee.name)?.body;
  return body && body.type !== 'BlockStatement' ? loadedBy(body, module) : null;
}

/** Notes what stands under a name: a function, another name, or an object of both. */
function note({ file, functions, links }: Module, name: string, value: Node): void {
  if (isFunction(value)) functions.set(name, value);
  if (value.type === 'Identifier' && value.name !== name) links.set(name, { file, name: value.name });
  // A call that is given a function stands for the first such function, so `const save =
  // wrap(async () => …)` is followed into the arrow function.
  const given = value.type === 'CallExpression' ? value.arguments.find(isFunction) : undefined;
  if (given) functions.set(name, given);
  // Each field is noted under its path: `rows = { count }` links rows.count to count, and objects
  // within objects add further dots. Spreads and quoted keys are passed over.
  for (const property of value.type === 'ObjectExpression' ? value.properties : []) {
    if (property.type !== 'Property' || property.key.type !== 'Identifier') continue;
    note({ file, functions, links } as Module, `${name}.${property.key.name}`, property.value);
  }
}

function noteStatement(module: Module, statement: Node): void {
  const { file, functions, links } = module;
  if (statement.type === 'ImportDeclaration') {
    for (const each of statement.specifiers) {
      const name = each.type === 'ImportSpecifier' && 'name' in each.imported ? each.imported.name : EVERYTHING;
      links.set(each.local.name, { file: resolve(file, statement.source.value), name });
    }
  } else if (statement.type === 'ExportNamedDeclaration') {
    if (statement.declaration) noteStatement(module, statement.declaration);
    // `export { a as b } from './x.ts'` links b to a in x.ts, so a search passes through this file
    // to the next.
    for (const { exported, local } of statement.source ? statement.specifiers : []) {
      if (!('name' in exported && 'name' in local && statement.source)) continue;
      links.set(exported.name, { file: resolve(file, statement.source.value), name: local.name });
    }
  } else if (statement.type === 'FunctionDeclaration' && statement.id) {
    functions.set(statement.id.name, statement);
  } else if (statement.type === 'VariableDeclaration') {
    for (const { id, init } of statement.declarations)
      if (id.type === 'Identifier' && init) note(module, id.name, init);
  }
}

/**
 * The order of the passes matters. All files are noted first, because the later passes look up
 * functions and links, also those of other files.
 */
export function openProject(sources: Sources) {
  const modules = new Map<string, Module>();
  for (const [file, source] of Object.entries(sources)) {
    const { program } = parseSync(file, source);
    const module: Module = { file, program, functions: new Map(), links: new Map() };
    for (const statement of program.body) noteStatement(module, statement);
    modules.set(file, module);
  }

  // A screen's functions stand inside it.
  for (const { file, program, functions, links } of modules.values()) {
    if (!file.startsWith('src/features/')) continue;
    walk(program, (node) => {
      const named = node.type === 'FunctionDeclaration' ? node : node.type === 'VariableDeclarator' ? node.init : null;
      const name = named && 'id' in node && node.id?.type === 'Identifier' ? node.id.name : '';
      // What is declared at the top of the file keeps its name, and among inner functions of one
      // name the first is kept.
      if (named && isFunction(named) && !functions.has(name) && !links.has(name)) functions.set(name, named);
    });
  }

  // Tries the full name as a function, then as a link, then a link of the part before the first
  // dot. For rows.count in sell.ts, rows leads to rows.ts, where rows.count is linked to count,
  // and that is the function.
  const find = ({ file, name }: Place, steps = 0): Declared | null => {
    const module = modules.get(file);
    if (!module || steps > LONGEST_WAY) return null;
    const node = module.functions.get(name);
    if (node) return { file, name, node };
    const link = module.links.get(name);
    if (link) return find(link, steps + 1);
    const [owner = '', ...fields] = name.split('.');
    const from = fields.length > 0 ? module.links.get(owner) : undefined;
    if (!from) return null;
    const path = from.name === EVERYTHING ? fields : [from.name, ...fields];
    return find({ file: from.file, name: path.join('.') }, steps + 1);
  };

  for (const module of modules.values()) {
    walk(module.program, (node) => {
      // const { save } = await import('…')
      const loaded =
        node.type === 'VariableDeclarator' && node.init && node.id.type === 'ObjectPattern'
          ? loadedBy(node.init, module)
          : null;
      if (loaded && 'id' in node && node.id) {
        for (const name of namesIn(node.id)) module.links.set(name, { file: loaded, name });
      }
      // roomHooks.hang({ save })
      if (node.type !== 'CallExpression' || node.callee.type !== 'MemberExpression') return;
      const { object, property } = node.callee;
      if (object.type !== 'Identifier' || property.type !== 'Identifier' || property.name !== 'hang') return;
      const hooks = module.links.get(object.name);
      const [hung] = node.arguments;
      if (!hooks || hung?.type !== 'ObjectExpression') return;
      // The space keeps this name apart from any identifier in the file. The hook's own file then
      // gets a link from roomHooks.save to "hung roomHooks.save" here, so callers of the hook
      // reach the hung function. If two files hang the same one, the later replaces the earlier.
      note(module, `hung ${hooks.name}`, hung);
      for (const each of hung.properties) {
        const name = each.type === 'Property' ? namesIn(each.key)[0] : undefined;
        if (name)
          modules
            .get(hooks.file)
            ?.links.set(`${hooks.name}.${name}`, { file: module.file, name: `hung ${hooks.name}.${name}` });
      }
    });
  }

  // Knows three forms of callee: save(), rows.save() and (await load()).save(). A longer path such
  // as a.b.c() gives null.
  const named = (file: string, callee: Node): Declared | null => {
    if (callee.type === 'Identifier') return find({ file, name: callee.name });
    if (callee.type !== 'MemberExpression' || callee.property.type !== 'Identifier') return null;
    const { name } = callee.property;
    if (callee.object.type === 'Identifier') return find({ file, name: `${callee.object.name}.${name}` });
    const module = modules.get(file);
    const loaded = module && loadedBy(callee.object, module);
    return loaded ? find({ file: loaded, name }) : null;
  };

  /** The function that a call runs; null where its name doesn't tell. */
  const calledBy = (file: string, call: Node): Declared | null => {
    const found = call.type === 'CallExpression' ? named(file, unwrapped(call.callee)) : null;
    // (...args) => load().save(...args)
    const { params = [], body } = found?.node ?? {};
    // A function that starts with rest parameters and is a single expression only hands its
    // arguments on, so the function it calls is taken instead. Where that one can't be found, the
    // wrapper itself is the answer.
    const isPassedOn = params[0]?.type === 'RestElement' && body && body.type !== 'BlockStatement';
    return found && isPassedOn ? (calledBy(found.file, unwrapped(body)) ?? found) : found;
  };

  return { modules, find, calledBy };
}
