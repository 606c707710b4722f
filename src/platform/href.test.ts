import { expect, test } from 'vitest';
import { pathOf } from './navigation.ts';

test('an address names a route that exists, with all its parameters', () => {
  expect(pathOf({ pathname: '/product/[id]', params: { id: 'a/b', tab: 2 } })).toBe('/product/a%2Fb?tab=2');
  expect(pathOf('/(tabs)/store?search=gari')).toBe('/store?search=gari');

  // @ts-expect-error no such route
  pathOf('/stroe');
  // @ts-expect-error not in this group
  pathOf({ pathname: '/(auth)/store' });
  // @ts-expect-error the id is missing
  pathOf({ pathname: '/product/[id]', params: { productId: '7' } });
});
