/*
 * Holds the written contract against ROUTES in both directions, by reducing each side to a set of
 * lines of the form `call: who` and comparing the sets.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ALL_RIGHTS } from '#lib/trade/people/rights.ts';
import type { Route } from './core/call.ts';
import { ANY_RIGHT, type Need, SALES_REPS } from './members/rights.ts';
import { ROUTES } from './routes.ts';

/** `/stores/:storeId` and `/stores/{s}` are one path. */
const withoutNames = (call: string): string => call.replace(/:\w+(\{.*?\})?|\{\w+\}/g, '{}');

function inWords(need: Need): string {
  if (need === SALES_REPS) return 'Sales Rep';
  if (typeof need === 'object') return need.words.filter((job) => job !== 'merchant_admin').join(' or ');
  return { [ALL_RIGHTS]: 'owner', [ANY_RIGHT]: 'any job' }[need as string] ?? need;
}

function whoMay(route: Route): string {
  if (typeof route.right === 'string') return { anybody: 'open', account: 'account' }[route.right];
  // An empty list joins to an empty string, which becomes `member`.
  const needs = route.right.map(inWords).join(', ') || 'member';
  return 'isOwnFree' in route && route.isOwnFree ? `${needs}; one's own: member` : needs;
}

test('the page of the contract names each call that its file does not have yet, with who may make it', () => {
  const page = readFileSync(new URL('../docs/cloud-contract.md', import.meta.url), 'utf8');
  // Reads two forms: a table row, `| GET /a/{s} | owner |`, and a line starting with the call in
  // backticks and then who in brackets. The row gives `GET /a/{}: owner`.
  const named = page.matchAll(/^(?:\| |`)([A-Z]+ \/[^\s?`|]+)(?:[^|\n]*\| |` \()([^|)\n]+?)(?: \||\))/gm);
  const told = new Set(Array.from(named, ([, call = '', who]) => `${withoutNames(call)}: ${who}`));
  // Routes with a `shape` are left out, so a page that still names one fails as `unanswered`.
  const left = Object.entries(ROUTES).filter(([, { shape }]) => !shape);
  const answered = new Set(left.map(([call, route]) => `${withoutNames(call)}: ${whoMay(route)}`));
  expect({
    missing: [...answered.difference(told)],
    unanswered: [...told.difference(answered)],
  }).toEqual({ missing: [], unanswered: [] });
});
