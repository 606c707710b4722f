// Follows the calls of whoever has a `db` at hand, and finds those that reach the database by another way. Inside a
// transaction such a call waits until that has ended, and the transaction waits for the call.

import type { Sources } from '../sources.ts';
import { childrenOf, type FunctionNode, isFunction, type Node, namesIn, walk } from '../syntax.ts';
import { type Declared, openProject, unwrapped } from './project.ts';

/** Each statement outside of a transaction waits here for its turn. */
const WAITING = { file: 'src/db/queue.ts', name: 'acquireLease' };
const OPENS_TRANSACTIONS = 'src/db/transaction.ts';
const SHARED_HANDLE = 'sharedDb';

/** They take a function for later, when the transaction has ended. */
const LATER = new Set(['afterCommit', 'setTimeout', 'setInterval', 'queueMicrotask', 'addEventListener', 'subscribe']);

/** The function that they run is given a `db`, by which a page knows which tables to follow. */
const QUERIES = new Set(['useLocalQuery', 'useKeptQuery', 'useLocalPages', 'useTillReport']);

const isNothing = (node: Node | undefined): boolean =>
  !node ||
  (node.type === 'Identifier' && node.name === 'undefined') ||
  (node.type === 'Literal' && node.value === null);

const mentions = (node: Node, name: string): boolean =>
  (node.type === 'Identifier' && node.name === name) || childrenOf(node).some((child) => mentions(child, name));

/** Whether a type has a field `db`, as the options of a transaction have. */
function typesWithHandle(sources: Sources): (type: string) => boolean {
  const known = new Set<string>();
  const hasHandle = (type: string): boolean =>
    /\bdb\??: LocalDb/.test(type) || (type.match(/\w+\b(?!\[)/g) ?? []).some((name) => known.has(name));
  const types = Object.values(sources).flatMap((source) => [
    ...source.matchAll(/(?:interface|type) (\w+)(?:<[^{}]*>)?(?: =)?( extends [^{]*)?\s*(\{[^}]*\})/g),
  ]);
  for (let before = -1; before < known.size; ) {
    before = known.size;
    for (const [, name = '', base = '', fields = ''] of types) {
      if (hasHandle(base) || /^\s*(?:readonly )?db\??: LocalDb/m.test(fields)) known.add(name);
    }
  }
  return hasHandle;
}

/** Each as "path:line what is wrong". */
export function findForgottenHandles(sources: Sources): string[] {
  const { modules, find, calledBy } = openProject(sources);
  const hasHandle = typesWithHandle(sources);

  /** The type of a parameter. That of a callback's parameters doesn't count, nor does a single field. */
  const typeOf = (file: string, param: Node, { typeParameters }: FunctionNode): string => {
    const textOf = (node: Node | null | undefined) => (node ? (sources[file]?.slice(node.start, node.end) ?? '') : '');
    const pattern = param.type === 'AssignmentPattern' ? param.left : param;
    const type = textOf('typeAnnotation' in pattern ? pattern.typeAnnotation : null);
    if (/^:\s*\(.*=>/s.test(type)) return '';
    const bound = typeParameters?.params.find(({ name }) => type.slice(1).trim() === name.name);
    return bound ? textOf(bound) : type;
  };

  /** Which parameter brings the handle, by itself or as a field; -1 where none does. */
  const handleAt = (file: string, fn: FunctionNode): { at: number; isField: boolean } => {
    const kinds = fn.params.map((param) => {
      const pattern = param.type === 'AssignmentPattern' ? param.left : param;
      const type = typeOf(file, param, fn);
      if ((pattern.type === 'Identifier' && pattern.name === 'db') || /^:\s*LocalDb\b/.test(type)) return 'handle';
      const hasField =
        pattern.type === 'ObjectPattern' && pattern.properties.some((each) => namesIn(each).includes('db'));
      return hasField || hasHandle(type) ? 'field' : null;
    });
    const at = kinds.findIndex(Boolean);
    return { at, isField: kinds[at] === 'field' };
  };

  const getsHandle = (call: Node, target: Declared): boolean => {
    if (call.type !== 'CallExpression') return false;
    const { at, isField } = handleAt(target.file, target.node);
    if (at < 0) return false;
    const isAmong = (each: Node) =>
      each.type === 'SpreadElement' ? each.argument.type === 'Identifier' : mentions(each, 'db');
    if (call.arguments.some((each) => each.type === 'SpreadElement')) return call.arguments.some(isAmong);
    const given = call.arguments[at];
    if (!given || isNothing(given)) return false;
    if (!isField || given.type !== 'ObjectExpression') return true;
    return given.properties.some(
      (each) => each.type === 'SpreadElement' || (each.type === 'Property' && mentions(each.key, 'db')),
    );
  };

  /** The calls that a function waits for or makes at once, without those of functions that get a handle of their own. */
  const callsIn = (file: string, fn: FunctionNode, isGivenOne: boolean): Node[] => {
    const calls: Node[] = [];
    const look = (node: Node, isRun: boolean) => {
      if (isFunction(node)) {
        if ((isRun || node.type === 'FunctionDeclaration') && handleAt(file, node).at < 0 && node.body)
          look(node.body, true);
        return;
      }
      if (node.type === 'UnaryExpression' && node.operator === 'void') return;
      if (isGivenOne && node.type === 'ConditionalExpression' && mentions(node.test, 'db')) {
        for (const side of [node.consequent, node.alternate]) if (mentions(side, 'db')) look(side, false);
        return;
      }
      if (node.type === 'Identifier' && node.name === SHARED_HANDLE) calls.push(node);
      if (node.type === 'CallExpression') {
        calls.push(node);
        const callee = unwrapped(node.callee);
        const name =
          callee.type === 'Identifier'
            ? callee.name
            : callee.type === 'MemberExpression'
              ? namesIn(callee.property)[0]
              : '';
        look(node.callee, false);
        if (!LATER.has(name ?? '')) for (const argument of node.arguments) look(argument, true);
        return;
      }
      const runs = node.type === 'VariableDeclarator';
      for (const child of childrenOf(node)) look(child, runs);
    };
    if (fn.body) look(fn.body, false);
    return calls;
  };

  const known = new Map<Node, string[] | null>();
  /** By which calls a function gets to the database when it is given no handle; null when it doesn't. */
  const wayToDatabase = ({ file, name, node }: Declared): string[] | null => {
    const before = known.get(node);
    if (before !== undefined) return before;
    known.set(node, null);
    if (file === WAITING.file && name === WAITING.name) known.set(node, [name]);
    for (const call of known.get(node) ? [] : callsIn(file, node, false)) {
      if (call.type === 'Identifier') {
        known.set(node, [name]);
        break;
      }
      const target = calledBy(file, call);
      const way = target && wayToDatabase(target);
      if (!way) continue;
      known.set(node, [name, ...way]);
      break;
    }
    return known.get(node) ?? null;
  };

  const reading = new Set<Node>();
  for (const [file, { program }] of modules) {
    walk(program, (node) => {
      if (node.type !== 'CallExpression' || node.callee.type !== 'Identifier' || !QUERIES.has(node.callee.name)) return;
      const settings = node.arguments.flatMap((each) => (each.type === 'ObjectExpression' ? each.properties : []));
      const loads = settings.flatMap((each) =>
        each.type === 'Property' && namesIn(each.key)[0] === 'load' ? [each.value] : [],
      );
      for (const given of [...node.arguments, ...loads]) {
        const read = given.type === 'Identifier' ? find({ file, name: given.name })?.node : given;
        if (read && isFunction(read)) reading.add(read);
      }
    });
  }

  const faults = new Set<string>();
  for (const [file, { program }] of modules) {
    if (file === OPENS_TRANSACTIONS) continue;
    walk(program, (node) => {
      if (!isFunction(node) || (handleAt(file, node).at < 0 && !reading.has(node))) return;
      for (const call of callsIn(file, node, true)) {
        const target = calledBy(file, call);
        if (!target || getsHandle(call, target)) continue;
        const way = wayToDatabase(target);
        const source = sources[file] ?? '';
        const line = source.slice(0, call.start).split('\n').length;
        const called = 'callee' in call ? source.slice(call.callee.start, call.callee.end) : '';
        if (way) faults.add(`${file}:${line} ${called}() is not given the db: ${way.join(' > ')}`);
      }
    });
  }
  return [...faults];
}
