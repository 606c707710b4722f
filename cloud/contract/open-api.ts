// The contract's file: one OpenAPI document, made from the routes and the shapes that stand beside them.

import { ALL_RIGHTS } from '#lib/trade/people/rights.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { DescribedRoute, Route } from '../core/call.ts';
import { ANY_RIGHT, type Need, SALES_REPS } from '../members/rights.ts';
import { ROUTES } from '../routes.ts';
import { exchangedRows } from './rows.ts';
import { type Members, maybe, REFUSAL, recordSchemas, type Shape, schemaOf, text, Word } from './words.ts';

const ABOUT = `What a business's cloud answers to its tills, back offices and field devices.
Its promises, and the rules that hold for every call, stand in cloud-contract.md.

A client also sends \`X-Device-Id\`, at sign-in too, and once an outlet is open its id as \`X-Store-Id\`.

A member that is not required may be left out or null. Whoever reads an answer ignores members that they don't know.
Amounts are whole pesewas (cents). Where a column's note says 1 or 0, a row has true or false.`;

const WHO = `A role is a right at the outlet or business in question, such as "orders:refund", or a job, such as "manager".
Any one of those named will do. "any job" is whoever holds a job or a right there, "member" each active member, "account"
whoever is signed in.`;

/**
 * SALES_REPS is compared by identity before the check for an object. A single need that is neither
 * of the two special ones stands for itself: "orders:refund" gives ["orders:refund"].
 */
function inWords(need: Need): string[] {
  if (need === SALES_REPS) return ['Sales Rep'];
  if (typeof need === 'object') return need.words.filter((job) => job !== 'merchant_admin');
  return [{ [ALL_RIGHTS]: 'owner', [ANY_RIGHT]: 'any job' }[need as string] ?? need];
}

/** Any one of them will do. Null where nobody has to sign in. */
function rolesFor(route: Route): string[] | null {
  if (route.right === 'anybody') return null;
  if (route.right === 'account') return ['account'];
  // An empty list of rights does not open the route to everybody: it asks for an active member.
  // Several needs are flattened into one list of alternatives.
  const needs = route.right.length > 0 ? route.right.flatMap(inWords) : ['member'];
  return 'isOwnFree' in route && route.isOwnFree ? [...needs, "member, for what is one's own"] : needs;
}

function content(shape: Shape): JsonRecord {
  const type = (shape instanceof Word && shape.contentType) || 'application/json';
  return { content: { [type]: { schema: schemaOf(shape) } } };
}

/**
 * Whatever is not a Word marked `mayMiss` is listed as required, so a shape of another kind can't
 * be optional here.
 */
const parameters = (place: string, members: Members = {}): JsonRecord[] =>
  Object.entries(members).map(([name, shape]) => ({
    name,
    in: place,
    required: !(shape instanceof Word && shape.mayMiss),
    schema: schemaOf(shape),
  }));

function operationOf(path: string, route: DescribedRoute): JsonRecord {
  const { shape } = route;
  // Names come from the braces that openApi() has already put into the path, so "/orders/{id}"
  // gives one text parameter, `id`. A path still written with colons would give none.
  const names = Array.from(path.matchAll(/\{(\w+)\}/g), ([, name = '']) => [name, text]);
  const all = [
    ...parameters('path', Object.fromEntries(names)),
    ...parameters('query', shape.query),
    ...parameters('header', shape.headers),
    ...parameters('header', shape.isRepeatable ? { 'Idempotency-Key': maybe(text) } : {}),
  ];
  // A refusal given as a bare string is its description and has the common REFUSAL shape. The
  // `shape` inside this callback is the refusal's own and hides the route's.
  const refusals = Object.entries(shape.refuses ?? {}).map(([status, refused]) => {
    const { when, shape } = typeof refused === 'string' ? { when: refused, shape: REFUSAL } : refused;
    return [status, { description: when, ...content(shape) }];
  });
  // Each role gets a `security` entry of its own because OpenAPI takes the entries as
  // alternatives; roles within one entry would all be needed. Null from rolesFor becomes an empty
  // list, which means no sign-in.
  return {
    ...(shape.about && { description: shape.about }),
    security: rolesFor(route)?.map((role) => ({ bearer: [role] })) ?? [],
    ...(all.length > 0 && { parameters: all }),
    ...(shape.body && { requestBody: content(shape.body) }),
    responses: {
      200: { description: 'Done', ...content(shape.reply ?? {}) },
      ...Object.fromEntries(refusals),
      default: { $ref: '#/components/responses/Refusal' },
    },
  };
}

export function openApi(): JsonRecord {
  const paths: Record<string, JsonRecord> = {};
  for (const [call, route] of Object.entries(ROUTES)) {
    // A route's parameter loses its colon and its pattern: "GET /orders/:id{[0-9]+}" becomes "GET
    // /orders/{id}", then splits at the blank into method and path.
    const [method = '', path = ''] = call.replace(/:(\w+)(\{.*?\})?/g, '{$1}').split(' ');
    // Methods on the same path share one entry, so those already there are spread in first;
    // without that, a POST would erase the GET before it.
    paths[path] = { ...paths[path], [method.toLowerCase()]: operationOf(path, route) };
  }
  // The result is dropped, so the call matters only for what it does on the way. It has to stay
  // ahead of recordSchemas() below, which is read last and sorted by name, so that the order of
  // the routes does not show in the list.
  exchangedRows();
  return {
    openapi: '3.1.1',
    info: { title: "The cloud's contract", version: '1', description: ABOUT },
    paths,
    components: {
      securitySchemes: { bearer: { type: 'http', scheme: 'bearer', bearerFormat: 'JWT', description: WHO } },
      responses: { Refusal: { description: 'Refused', ...content(REFUSAL) } },
      schemas: Object.fromEntries(Object.entries(recordSchemas()).sort(([a], [b]) => (a < b ? -1 : 1))),
    },
  };
}
