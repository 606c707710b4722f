import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ROUTES } from './routes.ts';

/** `/stores/:storeId` and `/stores/{s}` are one path. */
const withoutNames = (call: string): string => call.replace(/:\w+(\{.*?\})?|\{\w+\}/g, '{}');

test('the contract names every call, and none that is not answered', () => {
  const page = readFileSync(new URL('../docs/cloud-contract.md', import.meta.url), 'utf8');
  const named = page.matchAll(/^(?:\| |`)([A-Z]+ \/[^\s?`]+)/gm);
  const told = new Set(Array.from(named, ([, call = '']) => withoutNames(call)));
  const answered = new Set(Object.keys(ROUTES).map(withoutNames));
  expect({
    missing: [...answered.difference(told)],
    unanswered: [...told.difference(answered)],
  }).toEqual({ missing: [], unanswered: [] });
});
