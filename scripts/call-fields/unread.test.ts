import { expect, test } from 'vitest';
import { findUnreadDetails } from './details.ts';
import { findUnreadFields } from './unread.ts';

const SOURCES = {
  'cloud/core/input.ts': `
    export const requireText = (source, field) => firstText(source[field]);
    export const requirePhone = (source, field = 'phone') => format(source[field]);`,
  'cloud/shop/calls.ts': `
    import { address } from '../contract/places.ts';
    const line = { product_id: text, quantity: number };
    export const shopCalls = {
      'POST /shops': {
        body: { ...address, name: text, phone: text, lines: [line], note: maybe(text) },
        query: { audience: text, draft: flag },
      },
      'PATCH /shops/:id': { body: { name: text, kept: { any: text }, ...leftAlone({ stamp: time }) } },
    };`,
  'cloud/contract/places.ts': 'export const address = { street: text, town: text };',
  'cloud/shop/routes.ts': `
    import { requirePhone, requireText } from '../core/input.ts';
    const PLACE = ['street', 'town'];
    const priceOf = ({ product_id, quantity }) => quantity * prices.get(product_id);
    const sumOf = ({ body }) => sumBy(asRecords(body.lines), (line) => priceOf(line));
    export const routes = described(shopCalls, {
      'POST /shops': atOutlet('shops:create', (call) => {
        const { cloud, body } = call;
        if (call.query.draft || call.query.audience) return;
        save(cloud, { ...pick(body, PLACE), name: requireText(body, 'name'), phone: requirePhone(body), sum: sumOf(call), note: body.note });
      }),
      'PATCH /shops/:id': atOutlet('shops:update', ({ cloud, body: { name, kept } }) => save(cloud, { name, kept })),
    });`,
  'cloud/sync/push/calls.ts': `
    const change = record('Change', { base_version: integer });
    const UPLOADS = { shops: { id: 'the shop', payload: rowOf('shops', { gift: text }) } };`,
  'cloud/sync/push/shops.ts': `
    export const shops = { apply({ cloud, payload }) { save(cloud, { gift: payload.gift, version: payload.base_version }); } };`,
};

const faultsAfter = (file: keyof typeof SOURCES, before: string, after: string) =>
  findUnreadFields({ ...SOURCES, [file]: SOURCES[file].replace(before, after) }, () => []);

test('what routes, their helpers and handlers read is found', () => {
  expect(findUnreadFields(SOURCES, () => [])).toEqual([]);
});

test.each([
  ['a body', 'cloud/shop/calls.ts', 'note:', 'colour: text, note:', 'POST /shops: colour'],
  ['a query', 'cloud/shop/calls.ts', 'draft:', 'colour: text, draft:', 'POST /shops: colour'],
  ['a list in a body', 'cloud/shop/calls.ts', 'quantity:', 'colour: text, quantity:', 'POST /shops: lines.colour'],
  ['a shared declaration', 'cloud/contract/places.ts', 'town:', 'colour: text, town:', 'POST /shops: colour'],
  ['an upload', 'cloud/sync/push/calls.ts', 'gift:', 'colour: text, gift:', 'an upload of shops: colour'],
  ['each upload', 'cloud/sync/push/calls.ts', 'base_version:', 'colour: text, base_version:', 'each upload: colour'],
] as const)('a field that nothing reads is found in %s', (_, file, before, after, fault) => {
  expect(faultsAfter(file, before, after)).toEqual([expect.stringContaining(`${fault} is read by nothing`)]);
});

test('a field that is read by now is no longer left alone', () => {
  expect(faultsAfter('cloud/shop/routes.ts', 'body: { name, kept }', 'body: { name, kept, stamp }')).toEqual([
    expect.stringContaining('PATCH /shops/:id: stamp is read'),
  ]);
});

test('a detail that is kept as it came has to be read somewhere', () => {
  const details = Object.fromEntries(['a', 'b', 'takenOut', 'onlyWritten'].map((name) => [name, { type: 'string' }]));
  const shape = { properties: { metadata: { $ref: '#/components/schemas/Details' }, column: {} } };
  const source = `const { taken_out } = sale.metadata; show(sale.metadata.a, sql("$.b")); save({ onlyWritten, column: 1 });`;
  expect(findUnreadDetails({ sales: shape }, { Details: { properties: details } }, { 'src/sale.ts': source })).toEqual([
    'sales.metadata.onlyWritten is read by nothing',
  ]);
});
