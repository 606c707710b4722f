// Refuses a call that sends a field which its description doesn't have: the cloud drops it, and whoever typed it is told that
// it was saved. The compiler tells which fields a body has, wherever they come from.
import { globSync, readFileSync } from 'node:fs';
import type { CallExpression, Node } from 'typescript/ast';
import * as is from 'typescript/ast/is';
import { API } from 'typescript/sync';
import { asRecord, asRecords, type JsonRecord } from '../src/lib/values.ts';

const contract = asRecord(JSON.parse(readFileSync('docs/cloud-api.json', 'utf8')));
const schemas = asRecord(asRecord(contract.components).schemas);

/** Null where an object may hold anything. */
function fieldsOf(schema: JsonRecord): string[] | null {
  if (typeof schema.$ref === 'string') return fieldsOf(asRecord(schemas[schema.$ref.split('/').at(-1) ?? '']));
  const parts = [schema.allOf, schema.anyOf, schema.oneOf].flatMap(asRecords).map(fieldsOf);
  const isOpen = schema.additionalProperties || (parts.length === 0 && !schema.properties);
  if (isOpen || parts.includes(null)) return null;
  return [...Object.keys(asRecord(schema.properties)), ...parts.flatMap((part) => part ?? [])];
}

const described = Object.entries(asRecord(contract.paths)).flatMap(([path, calls]) =>
  Object.entries(asRecord(calls)).map(([method, call]) => {
    const content = asRecord(asRecord(asRecord(call).requestBody).content);
    return { method, path, fields: fieldsOf(asRecord(asRecord(content['application/json']).schema)) };
  }),
);

/** By a function's name, the place of the path and of the body among its arguments. */
const CREATE = { method: 'post', path: 0, body: 2 };

function sentBy({ expression }: CallExpression) {
  if (is.isIdentifier(expression) && expression.text === 'createOfForm') return CREATE;
  if (!is.isPropertyAccessExpression(expression) || !is.isIdentifier(expression.expression)) return null;
  const method = expression.name.text;
  return expression.expression.text === 'apiClient' && method !== 'get' ? { method, path: 0, body: 1 } : null;
}

const ANYTHING = '.+';
const callers = globSync('src/services/**/*.ts', { exclude: ['**/*.test.ts'] }).filter((file) =>
  /apiClient|createOfForm/.test(readFileSync(file, 'utf8')),
);
const api = new API();
const program = api.createProgram(callers, asRecord(api.parseConfigFile('tsconfig.json').options));
const { checker } = program.getProject();

/** The addresses that an expression can give, as a pattern. */
function patternOf(node: Node | undefined, steps = 0): string {
  if (!node || steps > 8) return ANYTHING;
  const inner = (each: Node | undefined) => patternOf(each, steps + 1);
  if (is.isStringLiteral(node) || is.isNoSubstitutionTemplateLiteral(node)) return RegExp.escape(node.text);
  if (is.isTaggedTemplateExpression(node)) return inner(node.template).replaceAll(ANYTHING, '[^/]+');
  if (is.isTemplateExpression(node)) {
    const spans = node.templateSpans.map(({ expression, literal }) => inner(expression) + RegExp.escape(literal.text));
    return RegExp.escape(node.head.text) + spans.join('');
  }
  if (is.isBinaryExpression(node)) return inner(node.left) + inner(node.right);
  if (is.isConditionalExpression(node)) return `(?:${inner(node.whenTrue)}|${inner(node.whenFalse)})`;
  if (is.isParenthesizedExpression(node) || is.isAwaitExpression(node)) return inner(node.expression);
  if (is.isArrowFunction(node)) return inner(node.body);
  const named = is.isCallExpression(node) ? node.expression : node;
  if (!is.isIdentifier(named)) return ANYTHING;
  const declaration = checker.getSymbolAtLocation(named)?.valueDeclaration?.resolve();
  return declaration && is.isVariableDeclaration(declaration) ? inner(declaration.initializer) : ANYTHING;
}

const faults: string[] = [];

function check(file: string, call: CallExpression): void {
  const sent = sentBy(call);
  const [path, body] = sent ? [call.arguments[sent.path], call.arguments[sent.body]] : [];
  if (!sent || !path || !body) return;
  const type = checker.getTypeAtLocation(body);
  if (checker.isArrayLikeType(type)) return;
  const pattern = new RegExp(`^${patternOf(path).replace(/\\\?.*/, '')}$`);
  const meant = described.filter((each) => each.method === sent.method && pattern.test(each.path));
  if (meant.some(({ fields }) => !fields)) return;
  for (const { name } of checker.getPropertiesOfType(type))
    if (!meant.some(({ fields }) => fields?.includes(name)))
      faults.push(`${file}: ${sent.method.toUpperCase()} ${meant[0]?.path ?? pattern.source} takes no ${name}`);
}

for (const file of callers) {
  const visit = (node: Node): void => {
    if (is.isCallExpression(node)) check(file, node);
    node.forEachChild(visit);
  };
  const source = program.getSourceFile(file);
  if (source) visit(source);
}
api.close();

if (faults.length > 0) {
  console.error(`${faults.join('\n')}

Describe the field in the call's area of the local cloud (cloud/*/calls.ts) and read it there, then run \`npm run format\`.`);
  process.exitCode = 1;
}
