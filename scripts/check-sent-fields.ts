// Refuses a call that sends a field which its description doesn't have: the cloud drops it, and whoever typed it is told that
// it was saved. The compiler tells which fields a body has, wherever they come from.
import { globSync, readFileSync } from 'node:fs';
import type { CallExpression, Node } from 'typescript/ast';
import * as is from 'typescript/ast/is';
import { API, SymbolFlags } from 'typescript/sync';
import { asRecord, asRecords, type JsonRecord } from '../src/lib/values.ts';

const contract = asRecord(JSON.parse(readFileSync('docs/cloud-api.json', 'utf8')));
const schemas = asRecord(asRecord(contract.components).schemas);

/** Null where an object may hold anything. */
function fieldsOf(schema: JsonRecord): string[] | null {
  // The part after the last slash is the name: `#/components/schemas/Sale` leads to `Sale`.
  if (typeof schema.$ref === 'string') return fieldsOf(asRecord(schemas[schema.$ref.split('/').at(-1) ?? '']));
  const parts = [schema.allOf, schema.anyOf, schema.oneOf].flatMap(asRecords).map(fieldsOf);
  const isOpen = schema.additionalProperties || (parts.length === 0 && !schema.properties);
  // One open part opens the whole, since no field could be called unknown then.
  if (isOpen || parts.includes(null)) return null;
  // The variants of `anyOf` and `oneOf` are joined as well, so a field that a single variant has
  // counts as described.
  return [...Object.keys(asRecord(schema.properties)), ...parts.flatMap((part) => part ?? [])];
}

const described = Object.entries(asRecord(contract.paths)).flatMap(([path, calls]) =>
  Object.entries(asRecord(calls)).map(([method, call]) => {
    const content = asRecord(asRecord(asRecord(call).requestBody).content);
    const query = asRecords(asRecord(call).parameters).filter((each) => each.in === 'query');
    return {
      method,
      path,
      body: fieldsOf(asRecord(asRecord(content['application/json']).schema)),
      query: query.map(({ name }) => String(name)),
    };
  }),
);

const ANYTHING = '.+';
const callers = globSync('src/services/**/*.ts', { exclude: ['**/*.test.ts'] }).filter((file) =>
  /apiClient|createOfForm|withQuery/.test(readFileSync(file, 'utf8')),
);
const api = new API();
const program = api.createProgram(callers, asRecord(api.parseConfigFile('tsconfig.json').options));
const { checker } = program.getProject();

/** The addresses that an expression can give, as a pattern. */
function patternOf(node: Node | undefined, steps = 0): string {
  // The limit also ends a chain of variables that leads back to itself. Giving up yields the
  // widest pattern.
  if (!node || steps > 8) return ANYTHING;
  const inner = (each: Node | undefined) => patternOf(each, steps + 1);
  if (is.isStringLiteral(node) || is.isNoSubstitutionTemplateLiteral(node)) return RegExp.escape(node.text);
  // A value put into a tagged template stays within one part of the address: `/sales/${id}` fits
  // `/sales/{id}`, but not `/sales/{id}/lines`. The text around it is escaped, so the replacement
  // hits nothing but the placeholders.
  if (is.isTaggedTemplateExpression(node)) return inner(node.template).replaceAll(ANYTHING, '[^/]+');
  if (is.isTemplateExpression(node)) {
    const spans = node.templateSpans.map(({ expression, literal }) => inner(expression) + RegExp.escape(literal.text));
    return RegExp.escape(node.head.text) + spans.join('');
  }
  if (is.isBinaryExpression(node)) return inner(node.left) + inner(node.right);
  if (is.isConditionalExpression(node)) return `(?:${inner(node.whenTrue)}|${inner(node.whenFalse)})`;
  if (is.isParenthesizedExpression(node) || is.isAwaitExpression(node)) return inner(node.expression);
  if (is.isArrowFunction(node)) return inner(node.body);
  // A call is followed to the function that it names, and through the arrow function to its body.
  // A parameter has no initial value to follow and gives any address.
  const named = is.isCallExpression(node) ? node.expression : node;
  if (!is.isIdentifier(named)) return ANYTHING;
  const declaration = checker.getSymbolAtLocation(named)?.valueDeclaration?.resolve();
  return declaration && is.isVariableDeclaration(declaration) ? inner(declaration.initializer) : ANYTHING;
}

interface Sender {
  /** Any, where a query stands by itself. */
  method?: string;
  part: 'body' | 'query';
  /** The addresses that it can call, or its argument that gives them. */
  path: string | number;
  /** Its argument with the fields. */
  fields: number;
}

/** Functions that hand a body on, by the id of their symbol. */
const senders = new Map<number, Sender>();
/** The compiler is only asked about these: each question takes its time. */
const names = new Set<string>();

/** Of a function, also where it was imported. */
function idOf(name: Node): number {
  // An import has a symbol of its own. Without the step to the aliased one, a function would have
  // one id where it is made and another where it is called.
  const symbol = checker.getSymbolAtLocation(name);
  return (symbol && symbol.flags & SymbolFlags.Alias ? checker.getAliasedSymbol(symbol) : symbol)?.id ?? -1;
}

function senderOf({ expression }: CallExpression): Sender | undefined {
  if (is.isIdentifier(expression)) {
    // It adds an id to the body.
    if (expression.text === 'createOfForm') return { method: 'post', part: 'body', path: 0, fields: 2 };
    if (expression.text === 'withQuery') return { part: 'query', path: 0, fields: 1 };
    // The name is compared first, which is cheap; the id then tells apart functions that merely
    // share it.
    return names.has(expression.text) ? senders.get(idOf(expression)) : undefined;
  }
  if (!is.isPropertyAccessExpression(expression) || !is.isIdentifier(expression.expression)) return undefined;
  const method = expression.name.text;
  return expression.expression.text === 'apiClient' && method !== 'get'
    ? { method, part: 'body', path: 0, fields: 1 }
    : undefined;
}

/**
 * A set, because the passes below check the same calls again and would repeat their faults.
 */
const faults = new Set<string>();

/** The function that gets this as an argument, and which one it is. */
function givenTo(node: Node): { id: number; name: string; at: number } | null {
  const parameter = is.isIdentifier(node) && checker.getSymbolAtLocation(node)?.valueDeclaration?.resolve();
  if (!parameter || !is.isParameterDeclaration(parameter)) return null;
  const made = parameter.parent;
  if (!is.isArrowFunction(made) && !is.isFunctionDeclaration(made)) return null;
  const named = is.isFunctionDeclaration(made) ? made : made.parent;
  const name = is.isFunctionDeclaration(named) || is.isVariableDeclaration(named) ? named.name : undefined;
  if (!name || !is.isIdentifier(name)) return null;
  return { id: idOf(name), name: name.text, at: made.parameters.indexOf(parameter) };
}

function check(file: string, call: CallExpression): void {
  const sender = senderOf(call);
  const fields = sender && call.arguments[sender.fields];
  if (!sender || !fields) return;
  const { method, part, path } = sender;
  // The query is cut off at its escaped question mark, as the paths of the contract have none. A
  // pattern that a sender brings along was cut when it was noted.
  const pattern = typeof path === 'string' ? path : patternOf(call.arguments[path]).replace(/\\\?.*/, '');
  const type = checker.getTypeAtLocation(fields);
  if (checker.isArrayLikeType(type)) return;
  const sent = checker.getPropertiesOfType(type);
  // A type without known fields says nothing here. If it is a parameter, the callers know more, so
  // the function around becomes a sender itself.
  const handed = sent.length === 0 && givenTo(fields);
  if (handed) {
    const from = typeof path === 'number' ? call.arguments[path] : undefined;
    const given = from && givenTo(from);
    // In `save = (path, body: object) => apiClient.post(path, body)` the address is a parameter of
    // the same function, so its position 0 is noted and read at each call of `save`. Otherwise the
    // pattern found here holds for all callers.
    const way = given?.id === handed.id ? given.at : pattern;
    names.add(handed.name);
    senders.set(handed.id, { method, part, path: way, fields: handed.at });
  }
  const meant = described.filter(
    (each) => each.method === (method ?? each.method) && new RegExp(`^${pattern}$`).test(each.path),
  );
  // Links to pages have queries too.
  const isLink = part === 'query' && meant.length === 0;
  // If one of the calls that fit takes anything, no field can be refused.
  if (isLink || meant.some((each) => !each[part])) return;
  // An address can fit several calls; a field passes if one of them has it.
  for (const { name } of sent)
    if (!meant.some((each) => each[part]?.includes(name)))
      faults.add(`${file}: ${meant[0]?.path ?? pattern} takes no ${name}`);
}

const calls = callers.flatMap((file) => {
  const found: { file: string; call: CallExpression }[] = [];
  const visit = (node: Node): void => {
    if (is.isCallExpression(node)) found.push({ file, call: node });
    node.forEachChild(visit);
  };
  const source = program.getSourceFile(file);
  if (source) visit(source);
  return found;
});
// A pass can find new senders, whose callers may have been checked before they were known. So all
// calls are checked again until a pass adds none: with two found in the first pass and none in the
// second, it ends after the second.
for (let known = -1; known < senders.size; ) {
  known = senders.size;
  for (const { file, call } of calls) check(file, call);
}
// The checker can't be asked after this, so it has to follow the last pass.
api.close();

if (faults.size > 0) {
  console.error(`${[...faults].join('\n')}

Describe the field in the call's area of the local cloud (cloud/*/calls.ts) and read it there, then run \`npm run format\`.`);
  process.exitCode = 1;
}
