// Finds the SQL of a module, and the code that makes it outside of its function: constants are taken as they are, a
// parameter gets what the calls in the file give, and `$` what nobody there knows.
import { parseSync } from 'vite';
import { childrenOf, isFunction, type Node, namesIn } from '../syntax.ts';

/**
 * One SQL text: its line, counted from 1, and the source of a function that takes `$` and returns
 * the text.
 */
interface FoundText {
  line: number;
  code: string;
}

// Capitals only, as all SQL here is written. What has a path behind the verb is a route.
const VERB = /^\s*(?:WITH|SELECT|INSERT|REPLACE|UPDATE|DELETE|CREATE TEMP)\s(?!\/)/;
/**
 * Looks anywhere in the source, not just at the start of a text, so that a module without SQL is
 * not parsed at all.
 */
const ANY_VERB = /\b(?:SELECT|INSERT|REPLACE|UPDATE|DELETE|CREATE TEMP)\s(?!\/)/;

/**
 * A comment "e.g. limit = 20" becomes the example `limit: () => (20)`.
 */
const EXAMPLE = /^\s*e\.g\. (\w+) = (.+?)\s*$/;

/**
 * Methods that hand the entries of their list to the first parameter of a function.
 */
const TAKES_EACH = new Set(['map', 'flatMap', 'filter', 'forEach', 'find']);

function isText(node: Node): boolean {
  if (node.type === 'Literal') return typeof node.value === 'string' && VERB.test(node.value);
  if (node.type !== 'TemplateLiteral') return false;
  const [first, ...rest] = node.quasis.map(({ value }) => value.cooked ?? '');
  // A template may begin with a hole: `${verb} FROM products` counts, because nothing stands
  // before the hole and FROM comes after it.
  return VERB.test(first ?? '') || (!first?.trim() && rest.some((part) => /\b(?:INTO|FROM|WHERE|JOIN)\b/.test(part)));
}

/**
 * A comparison of text, so a word inside a string counts too and at worst brings in a binding that
 * isn't needed. The lookarounds treat `$` as part of a name, which \b would not.
 */
const isNamedIn = (code: string, name: string): boolean =>
  new RegExp(`(?<![\\w$])${RegExp.escape(name)}(?![\\w$])`).test(code);

/** A name that a block gives to something, and the code that does so. */
interface Binding {
  names: string[];
  /**
   * A function, because the code is needed only for a binding that a text really uses.
   */
  code: () => string;
}

/**
 * Of `a.b.c` only `a` is given, as the rest are properties and not names in scope.
 */
const identifiersIn = (node: Node): string[] => {
  if (node.type === 'Identifier') return [node.name];
  if (node.type === 'MemberExpression' && !node.computed) return identifiersIn(node.object);
  return childrenOf(node).flatMap(identifiersIn);
};

export const hasSql = (source: string): boolean => ANY_VERB.test(source);

/**
 * Works in two passes. noteCalls first gathers the calls of the whole file, since a function may
 * be called below its own text. walk then goes down with the bindings of the blocks around it, and
 * add turns each text into a function that can run outside its own.
 */
function findTexts(source: string, program: Node): FoundText[] {
  const texts: FoundText[] = [];

  /** The calls in this file by the function's name, each with the names that are known only there. */
  const calls = new Map<string, { values: Node[]; locals: string[] }[]>();
  // Only calls by a plain name are noted, not methods. The locals are the parameters of the
  // functions around the call, which don't exist where the argument is evaluated again.
  const noteCalls = (node: Node, locals: string[]) => {
    if (node.type === 'CallExpression' && node.callee.type === 'Identifier') {
      const { name } = node.callee;
      calls.set(name, [...(calls.get(name) ?? []), { values: node.arguments, locals }]);
    }
    const own = 'params' in node && Array.isArray(node.params) ? node.params.flatMap(namesIn) : [];
    const inner = own.length > 0 ? [...new Set([...locals, ...own])] : locals;
    for (const child of childrenOf(node)) noteCalls(child, inner);
  };
  noteCalls(program, []);

  /** The code of an expression. What stands open in it goes every way, one after the other. */
  const codeOf = (node: Node): string => {
    if (node.type === 'AwaitExpression') return '$.unknown("it")';
    if (node.type === 'MemberExpression' && node.computed) {
      return `$.at(${codeOf(node.object)}, ${codeOf(node.property)})`;
    }
    // `all ? 'A' : 'B'` becomes `$.is("all", () => (all), [() => all]) ? 'A' : 'B'`, so that `$`
    // and not the value alone picks the branch.
    if (node.type === 'ConditionalExpression') {
      const test = codeOf(node.test);
      const names = [...new Set(identifiersIn(node.test))].map((name) => `() => ${name}`);
      const goesOn = `$.is(${JSON.stringify(test)}, () => (${test}), [${names}])`;
      return `${goesOn} ? ${codeOf(node.consequent)} : ${codeOf(node.alternate)}`;
    }
    let [code, at] = ['', node.start];
    // The body of a function is copied unchanged; the rewriting is for expressions.
    const children = node.type === 'BlockStatement' ? [] : childrenOf(node);
    for (const child of children.toSorted((a, b) => a.start - b.start)) {
      // Two children can cover the same source, as the key and value of the shorthand `{ a }` do.
      // Without this the name would be written twice.
      if (child.start < at) continue;
      code += source.slice(at, child.start) + codeOf(child);
      at = child.end;
    }
    return code + source.slice(at, node.end);
  };

  // The pattern without its type, as the result is plain JavaScript: `limit?: number` gives
  // `limit`, and `limit = 20` keeps its default.
  const patternOf = (pattern: Node): string => {
    if (pattern.type === 'AssignmentPattern') return `${patternOf(pattern.left)} = ${codeOf(pattern.right)}`;
    const typed = 'typeAnnotation' in pattern && pattern.typeAnnotation;
    return source.slice(pattern.start, typed ? typed.start : pattern.end).replace(/\?$/, '');
  };

  const labelOf = (pattern: Node): string =>
    JSON.stringify(pattern.type === 'ObjectPattern' ? 'it' : (namesIn(pattern)[0] ?? 'it'));

  const madeFrom = (pattern: Node, value: Node): string => {
    // Nobody can tell how many arguments a spread fills, so its place is unknown.
    if (value.type === 'SpreadElement') return `$.unknown(${labelOf(pattern)})`;
    // Stays a bare undefined, so that a default in the pattern takes effect.
    if (value.type === 'Identifier' && value.name === 'undefined') return value.name;
    return `$.attempt(${labelOf(pattern)}, () => (${codeOf(value)}))`;
  };

  // The parameters become one array destructured from the arguments of a noted call. For `f(a,
  // limit = 20)` and the call `f(1)`, the array holds 1 and undefined, and the default makes limit
  // 20.
  const parametersOf = (params: Node[], name?: string): Binding => ({
    names: params.flatMap(namesIn),
    code: () => {
      const given = (calls.get(name ?? '') ?? []).map(({ values, locals }) => {
        const list = params.map((param, i) => (values[i] ? madeFrom(param, values[i]) : 'undefined')).join(', ');
        // Only locals that the arguments name are declared, each as unknown.
        const used = locals.filter((local) => isNamedIn(list, local));
        return `() => { ${used.map((local) => `const ${local} = $.unknown('${local}');`).join(' ')} return [${list}]; }`;
      });
      // Used if the file has no call by this name: parameters with a default take it, the others
      // are unknown.
      const open = params.map((param) =>
        param.type === 'AssignmentPattern' ? 'undefined' : `$.unknown(${labelOf(param)})`,
      );
      // The position tells apart two functions of the same name.
      const question = `which call of ${name} ${params[0]?.start}`;
      return `const [${params.map(patternOf)}] = $.oneOf('${question}', [${given.length > 0 ? given : `() => [${open}]`}])();`;
    },
  });

  const eachOf = (pattern: Node, list: Node): Binding => ({
    names: namesIn(pattern),
    code: () => `const ${patternOf(pattern)} = $.oneOf('which entry ${pattern.start}', ${madeFrom(pattern, list)});`,
  });

  const declaredBy = (statement: Node): Binding[] => {
    if (statement.type === 'FunctionDeclaration' && statement.id) {
      return [{ names: [statement.id.name], code: () => source.slice(statement.start, statement.end) }];
    }
    if (statement.type !== 'VariableDeclaration') return [];
    return statement.declarations.map(({ id, init }) => ({
      names: namesIn(id),
      // A let or var may have been given another value by the time the text is used, so only a
      // const keeps its initial value.
      code: () =>
        `const ${patternOf(id)} = ${init && statement.kind === 'const' ? madeFrom(id, init) : `$.unknown(${labelOf(id)})`};`,
    }));
  };

  // Goes from the innermost block outwards and within a block from the last binding to the first.
  // A binding is put in front only if the code so far names it, so one that is taken in can call
  // for an earlier one. Each block keeps its own braces, which lets an inner name hide an outer
  // one.
  const add = (node: Node, scopes: Binding[][]) => {
    let code = `return ${codeOf(node)};`;
    for (const scope of scopes.toReversed()) {
      for (const binding of scope.toReversed()) {
        if (binding.names.some((name) => isNamedIn(code, name))) code = `${binding.code()}\n${code}`;
      }
      code = `{ ${code} }`;
    }
    texts.push({ line: source.slice(0, node.start).split('\n').length, code: `($) => { ${code} }` });
  };

  /** The lists whose entries a function gets. */
  const lists = new Map<Node, Node>();

  const bindingsOf = (node: Node, name?: string): Binding[] => {
    // The top level of the module gets no bindings: the finished code is appended to that module,
    // where its constants are in reach.
    if (node.type === 'BlockStatement') return node.body.flatMap(declaredBy);
    if (node.type === 'ForOfStatement' && node.left.type === 'VariableDeclaration') {
      return node.left.declarations.map(({ id }) => eachOf(id, node.right));
    }
    if (!isFunction(node)) return [];
    const list = lists.get(node);
    const [entry, ...others] = node.params;
    // The first parameter is an entry of the list; the others, such as the index, have no call to
    // learn from.
    if (list && entry) return [eachOf(entry, list), parametersOf(others)];
    return [parametersOf(node.params, node.id?.name ?? name)];
  };

  const walk = (node: Node, scopes: Binding[][], name?: string) => {
    if (isText(node)) add(node, scopes);
    if (node.type === 'CallExpression' && node.callee.type === 'MemberExpression' && node.arguments[0]) {
      const { object, property } = node.callee;
      // Noted before the children are visited, because bindingsOf asks for the list when the walk
      // reaches the function.
      if (property.type === 'Identifier' && TAKES_EACH.has(property.name)) lists.set(node.arguments[0], object);
    }
    const own = bindingsOf(node, name);
    const inner = own.length > 0 ? [...scopes, own] : scopes;
    // Passed to the direct children only, so that `const find = (id) => …` is matched with calls
    // of find, but a function deeper inside is not.
    const childName = node.type === 'VariableDeclarator' ? namesIn(node.id)[0] : undefined;
    for (const child of childrenOf(node)) walk(child, inner, childName);
  };
  walk(program, []);
  return texts;
}

/** The source of a module that, once loaded, has its SQL in the global `notedTexts`. */
export function noteTexts(file: string, source: string): string {
  if (!hasSql(source)) return source;
  const { program, comments } = parseSync(file, source);
  const examples = comments.flatMap(({ value }) => {
    const [, name, code] = EXAMPLE.exec(value) ?? [];
    return name ? [`${name}: () => (${code})`] : [];
  });
  const texts = findTexts(source, program).map(({ line, code }) => `{ line: ${line}, make: ${code} }`);
  // The addition comes last, so the lines of the source keep their numbers. The line break ends a
  // closing comment, and the semicolon a last statement without one.
  return `${source}
;notedTexts.push({ file: ${JSON.stringify(file)}, examples: { ${examples} }, texts: [${texts.join(',\n')}] });`;
}
