/*
 * Rebases lists of records under `packs`. Each row gives the state that was edited, the edit, the
 * newer state and what must come out.
 */
import { expect, test } from 'vitest';
import { rebase } from './rebase.ts';

const [box, bag, tin] = [
  { id: 'box', name: 'Box', price: 5, size: 10 },
  { id: 'bag', name: 'Bag', price: 9, size: 20 },
  { id: 'tin', name: 'Tin', price: 1, size: 2 },
];

// In the last row the ids `new` and `tin` differ, so the records match by name: the edited one
// stays and the saved one is not added, which leaves one tin, not two.
test.each([
  [
    'a field of each is changed',
    [box],
    [{ ...box, price: 6 }],
    [{ ...box, size: 12 }],
    [{ ...box, price: 6, size: 12 }],
  ],
  [
    'both change a field: the edit holds',
    [box],
    [{ ...box, price: 6 }],
    [{ ...box, price: 7 }],
    [{ ...box, price: 6 }],
  ],
  ['each adds one', [box], [box, bag], [box, tin], [box, bag, tin]],
  ['one is removed here, another there', [box, bag, tin], [bag, tin], [box, bag], [bag]],
  [
    'one that was changed here is removed there',
    [box, bag],
    [{ ...box, price: 6 }, bag],
    [bag],
    [{ ...box, price: 6 }, bag],
  ],
  [
    'one that was made here has been saved under another id',
    [],
    [{ ...tin, id: 'new' }],
    [tin],
    [{ ...tin, id: 'new' }],
  ],
])('%s', (_, from, to, onto, result) =>
  expect(rebase({ packs: from }, { packs: to }, { packs: onto })).toEqual({ packs: result }),
);
