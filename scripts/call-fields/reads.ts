// Follows what a call has said through the functions that it is handed to, and notes each field that is read of it.
import { posix } from 'node:path';
import { type Declared, type openProject, unwrapped } from '../db-handles/project.ts';
import { childrenOf, type FunctionNode, isFunction, keyOf, type Node, walk } from '../syntax.ts';

/** The call with all that belongs to it, or what its body or its query says. */
type Said = 'body' | 'query';
type Kind = 'call' | Said | undefined;

type Names = Map<string, Kind>;

export interface Reads extends Record<Said, Set<string>> {
  /** Fields that are handed on or kept as they came, with all that they hold. */
  whole: Set<string>;
  /** All but some fields are kept as they came. */
  keepsRest: boolean;
}

/** Where a call has what it says. */
const HOLDS: Record<string, Kind> = { body: 'body', payload: 'body', query: 'query', call: 'call', scope: 'call' };

/** They give back what they are given, or a part of it. */
const HANDS_ON = new Set([
  'asRecord',
  'asRecords',
  'omit',
  'parseJson',
  'pick',
  'toSorted',
  'fromEntries',
  'entries',
  'values',
  'Map',
  'Set',
]);

const isSaid = (kind: Kind): kind is Said => kind === 'body' || kind === 'query';

/** What a constant or an argument names: each text in it, each key, and the columns that people fill in of a table. */
export function textsIn(node: Node, columnsOf: (table: string) => string[]): string[] {
  const texts: string[] = [];
  walk(node, (each) => {
    const [table] = each.type === 'CallExpression' && keyOf(each.callee) === 'enteredColumns' ? each.arguments : [];
    if (table?.type === 'Literal') texts.push(...columnsOf(String(table.value)));
    const name = each.type === 'Property' ? keyOf(each.key) : keyOf(each);
    if (name && each.type !== 'Identifier') texts.push(name);
  });
  return texts;
}

type Constants = (file: string, name: string) => Node | undefined;

export function createReading(
  project: ReturnType<typeof openProject>,
  constantOf: Constants,
  columnsOf: (table: string) => string[],
  reads: Reads,
) {
  /** By function and what it was given, what it gives back. */
  const known = new Map<FunctionNode, Map<string, Kind>>();
  const besides = new Set<string>();

  function follow(
    { file, node }: Pick<Declared, 'file' | 'node'>,
    kinds: Kind[],
    outer?: Names,
    outermost: Node = node,
  ): Kind {
    const key = kinds.join();
    const answers = known.get(node) ?? new Map<string, Kind>();
    known.set(node, answers);
    if (!outer && answers.has(key)) return answers.get(key);
    answers.set(key, undefined);
    const names: Names = new Map(outer);
    let result: Kind;

    const sources = new Map<string, Node>();
    /** With the names of what those were made of. */
    function namesOf(node: Node, names = new Set<string>()): Set<string> {
      walk(node, (each) => {
        if (each.type !== 'Identifier' || names.has(each.name)) return;
        names.add(each.name);
        const source = sources.get(each.name);
        if (source) namesOf(source, names);
      });
      return names;
    }

    const either = (...found: Kind[]): Kind => found.find(Boolean);
    const readField = (kind: Said, name: string) => name && void reads[kind].add(name);
    const fieldOf = (kind: Kind, name: string): Kind => {
      if (isSaid(kind)) readField(kind, name);
      return kind === 'call' ? HOLDS[name] : kind;
    };

    function bind(pattern: Node, kind: Kind): void {
      if (pattern.type === 'Identifier') names.set(pattern.name, kind);
      else if (pattern.type === 'AssignmentPattern') bind(pattern.left, kind);
      else if (pattern.type === 'RestElement') bind(pattern.argument, kind);
      else if (pattern.type === 'Property') bind(pattern.value, fieldOf(kind, keyOf(pattern.key)));
      else for (const child of childrenOf(pattern)) bind(child, kind);
    }

    function followAllBeside(): void {
      for (const module of project.modules.values())
        if (posix.dirname(module.file) === posix.dirname(file) && !besides.has(module.file)) {
          besides.add(module.file);
          for (const beside of module.functions.values()) follow({ file: module.file, node: beside }, ['call']);
        }
    }

    function lookAtCall(call: Node & { type: 'CallExpression' | 'NewExpression' }): Kind {
      const callee = unwrapped(call.callee);
      const owner = callee.type === 'MemberExpression' ? look(callee.object) : look(callee);
      const given = call.arguments.map((each) => (isFunction(each) ? undefined : look(each)));
      const said = [owner, ...given].find(isSaid);
      const called = project.calledBy(file, call);
      const name = callee.type === 'MemberExpression' ? keyOf(callee.property) : keyOf(callee);
      for (const [at, each] of call.arguments.entries()) {
        if (isFunction(each))
          follow(
            { file, node: each },
            each.params.map(() => said),
            names,
            outermost,
          );
        else if (!given[at] && each.type !== 'ObjectExpression') {
          // pick(body, FIELDS.filter(…))
          const isMade = each.type === 'CallExpression' && each.callee.type === 'MemberExpression';
          const list = isMade && each.callee.type === 'MemberExpression' ? each.callee.object : each;
          const constant = list.type === 'Identifier' ? constantOf(file, list.name) : undefined;
          const texts = textsIn(constant ?? each, columnsOf);
          for (const kind of said ? [said] : given.includes('call') ? (['body', 'query'] as const) : [])
            for (const text of texts) {
              readField(kind, text);
              if (name === 'pick') reads.whole.add(text);
            }
        }
      }
      // One of a table of functions: any beside it may be meant.
      if (!called && given.includes('call') && callee.type === 'Identifier') followAllBeside();
      const answer = called && given.some(Boolean) ? follow(called, given) : undefined;
      return answer ?? (isSaid(owner) ? owner : HANDS_ON.has(name) ? said : undefined);
    }

    function look(node: Node): Kind {
      const inner = unwrapped(node);
      if (isFunction(inner)) return void follow({ file, node: inner }, [], names, outermost);
      switch (inner.type) {
        case 'Identifier':
          return names.get(inner.name);
        case 'MemberExpression': {
          const kind = look(inner.object);
          if (inner.computed) look(inner.property);
          const name = inner.computed && inner.property.type === 'Identifier' ? '' : keyOf(inner.property);
          // fields.map((field) => body[field])
          if (isSaid(kind) && inner.computed && !name)
            for (const text of textsIn(outermost, columnsOf)) readField(kind, text);
          return fieldOf(kind, name);
        }
        case 'CallExpression':
        case 'NewExpression':
          return lookAtCall(inner);
        case 'VariableDeclarator':
          if (inner.init && inner.id.type === 'Identifier') sources.set(inner.id.name, inner.init);
          return bind(inner.id, inner.init ? look(inner.init) : undefined) as undefined;
        case 'ForOfStatement': {
          const kind = look(inner.right);
          if (inner.left.type === 'VariableDeclaration')
            for (const { id } of inner.left.declarations) {
              if (id.type === 'Identifier') sources.set(id.name, inner.right);
              bind(id, kind);
            }
          return look(inner.body);
        }
        case 'ReturnStatement':
          result = either(result, inner.argument ? look(inner.argument) : undefined);
          return undefined;
        case 'BinaryExpression': {
          const [left, right] = [look(inner.left), look(inner.right)];
          if (inner.operator === 'in' && isSaid(right)) readField(right, keyOf(inner.left));
          return void left;
        }
        case 'Property': {
          const kind = look(inner.value);
          // { health: omit(call.body, ['device_id']) }
          const value = unwrapped(inner.value);
          const isRest = value.type === 'CallExpression' && keyOf(value.callee) === 'omit';
          const rest =
            isRest && value.arguments[0]?.type === 'MemberExpression' ? keyOf(value.arguments[0].property) : '';
          if (rest in HOLDS && !(keyOf(inner.key) in HOLDS)) reads.keepsRest = true;
          if (isSaid(kind)) for (const name of namesOf(inner.value)) reads.whole.add(name);
          return kind && HOLDS[keyOf(inner.key)] ? 'call' : kind;
        }
        case 'ObjectExpression': {
          const kinds = inner.properties.map(look);
          return kinds.includes('call') ? 'call' : either(...kinds);
        }
        case 'ConditionalExpression':
          look(inner.test);
          return either(look(inner.consequent), look(inner.alternate));
        case 'TemplateLiteral':
        case 'UnaryExpression':
          for (const child of childrenOf(inner)) look(child);
          return undefined;
        default:
          return either(...childrenOf(inner).map(look));
      }
    }

    for (const [at, param] of node.params.entries()) {
      bind(param, kinds[at]);
      const said = kinds.find(isSaid);
      // (source, field = 'phone')
      if (said && param.type === 'AssignmentPattern' && !kinds[at]) readField(said, keyOf(param.right));
    }
    const body = node.body;
    if (body) {
      const kind = look(body);
      if (body.type !== 'BlockStatement') result = kind;
    }
    answers.set(key, result);
    return result;
  }

  return follow;
}
