/*
 * Checks that stored columns restore as known keys without repeats, or as null when none remain.
 */
import { expect, test } from 'vitest';
import { parseStoredColumnKeys } from './use-column-prefs.ts';

test.each([
  ['["sku","sku",3,"name","colour"]', ['sku', 'name']],
  ['["colour"]', null],
  ['{}', null],
  ['sku', null],
])('the stored choice %s restores %j', (stored, keys) => expect(parseStoredColumnKeys(stored)).toEqual(keys));
