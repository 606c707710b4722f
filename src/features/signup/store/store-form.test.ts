/*
 * Changes one field of a valid store at a time and compares the first message StoreSchema gives,
 * where undefined means that it passed.
 */
import * as v from 'valibot';
import { expect, test } from 'vitest';
import { parseE164 } from '#lib/phone.ts';
import { StoreSchema } from './store-form.ts';

/**
 * Both coordinates lie on their limits, which have to pass, and the longitude carries a letter for
 * its direction.
 */
const VALID = {
  name: 'Abc',
  phone: parseE164('+233205550199'),
  code: '1',
  address: '4 Market Road',
  town: 'Ho',
  latitude: '-90',
  longitude: '180.0 E',
};

test.each([
  [{}, undefined],
  [{ name: ' ab ' }, 'Name must be at least 3 characters'],
  [{ phone: parseE164('+233205550') }, 'Store phone number is required (min 7 digits)'],
  [{ latitude: ' ' }, 'Location is required'],
  [{ latitude: '91' }, 'Latitude must be between -90 and 90'],
  [{ longitude: 'abc' }, 'Longitude must be between -180 and 180'],
])('%o: %s', (changes, message) => {
  expect(v.safeParse(StoreSchema, { ...VALID, ...changes }).issues?.[0].message).toBe(message);
});
