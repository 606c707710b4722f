/*
 * Pins which values of a required field count as missing. The optional brand is absent in each
 * case and must not be reported.
 */
import { expect, test } from 'vitest';
import type { SpecField } from './platform-catalog.ts';
import { validateSpecForm } from './spec-values.ts';

/**
 * The cast allows fields without the rest of their properties.
 */
const fields = [
  { key: 'size', label: 'Size', is_required: true },
  { key: 'brand', label: 'Brand', is_required: false },
] as SpecField[];

test.each([[undefined], [null], ['']])('a required field holding %j is missing', (size) => {
  expect(validateSpecForm(fields, { size })).toEqual({ size: 'Size is required' });
});

test.each([[false], [0], [[]]])('%j is an answer', (size) => {
  expect(validateSpecForm(fields, { size })).toEqual({});
});
