/*
 * Feeds JsonReader a document as UTF-8 bytes in pieces of a chosen size and compares the result
 * with JSON.parse or with the rows that went in. The first tests read everything into plain
 * values. The later ones name long lists, which come back as ShelvedRows and are read in batches.
 */
import { expect, test } from 'vitest';
import { JsonReader } from './json-reader.ts';
import type { ShelvedRows } from './shelved-rows.ts';

type Shelved = { sales: ShelvedRows };

async function read(text: string, pieceLength: number, longLists?: string[]): Promise<unknown> {
  // Cutting bytes and not characters lets a piece end in the middle of a letter such as Ɔ or 🍚.
  const bytes = new TextEncoder().encode(text);
  const reader = new JsonReader(longLists);
  for (let at = 0; at < bytes.length; at += pieceLength) reader.write(bytes.slice(at, at + pieceLength));
  return reader.end();
}

/**
 * The strings hold brackets, quotes and backslashes that a reader could mistake for structure.
 */
const SNAPSHOT = {
  store: { name: 'Ɔdɔ [Adum], "No. 1"', target: ['b2c'] },
  none: [],
  products: [{ name: '},{', note: 'ends in \\' }, { name: '\\"]₵🍚', items: [{ n: 1 }, { n: [2, 3] }] }, null, 'x', 4],
  counts: { products: 2, sales: 1 },
  sales: [[1], []],
};

test.each([JSON.stringify(SNAPSHOT), JSON.stringify(SNAPSHOT, null, 2), '[[1,2],{"a":[3]},[]]', '"text"'])(
  'reads what JSON.parse reads, wherever the pieces are cut (%#)',
  async (text) => {
    for (let length = 1; length <= text.length; length++) expect(await read(text, length)).toEqual(JSON.parse(text));
  },
);

test('takes no document that broke off, and none with a broken row', async () => {
  const text = JSON.stringify(SNAPSHOT);
  // Every prefix from the empty text on, but never the whole, which would be valid.
  const cutShort = Array.from(text, (_, length) => text.slice(0, length));
  for (const broken of [...cutShort, '{"a":[{"n":1},{n:2},{"n":3}]}', '{"a":[1}}', '<html>[[Bad gateway]]']) {
    // A broken document yields undefined from end() and does not throw.
    expect([await read(broken, 5), await read(broken, 1000)]).toEqual([undefined, undefined]);
  }
});

test.each([
  [0, 7],
  [3, 1],
  [30_000, 65_537],
])('gives %i shelved rows back in their order, and counts them', async (count, pieceLength) => {
  const sales = Array.from({ length: count }, (_, id) => ({ id, note: `₵🍚 "a",[b]`, items: [{ id }, { id: 0 }] }));
  const document = { before: [1], sales, nested: { sales: [2] } };
  const { sales: shelved, ...rest } = (await read(JSON.stringify(document, null, 1), pieceLength, [
    'sales',
  ])) as Shelved;
  // Only the list at the top is shelved; the nested one of the same name stays a plain array.
  expect(rest).toEqual({ before: [1], nested: { sales: [2] } });
  // batches() has to come first: it leaves the rows in place, while takeBatches() gives them up
  // only once.
  expect([shelved.length, [...shelved.batches()].flat()]).toEqual([count, sales]);
  expect([...shelved.takeBatches()].flat()).toEqual(sales);
});

test('a shelved list is whole as soon as the document is read, though a shorter one ends right behind it', async () => {
  const sales = Array.from({ length: 9000 }, (_, id) => ({ id, note: Math.sin(id) }));
  const { sales: shelved } = (await read(JSON.stringify({ sales, returns: [1] }), 65_537, [
    'sales',
    'returns',
  ])) as Shelved;
  expect([...shelved.takeBatches()].flat()).toEqual(sales);
  expect(() => [...shelved.takeBatches()], 'an empty list would delete the sales here').toThrow();
});

test('a broken shelved row fails its reader', async () => {
  const { sales } = (await read('{"sales":[{"n":1},{n:2}]}', 5, ['sales'])) as Shelved;
  // Reading the document succeeds here; the broken row shows only when the batches are gone
  // through.
  expect(() => [...sales.batches()]).toThrow();
});
