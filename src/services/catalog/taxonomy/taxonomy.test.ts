/*
 * Runs the category lookups end to end on a test device with a simulated cloud. The tests cover
 * the saved tree offline, the step from local scoring to the cloud, and replies in the older form.
 * The last one replaces the cloud's answers through `resetDevice`.
 */
import { expect, test, vi } from 'vitest';
import { resetDevice } from '#tests/device.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';
import {
  findBestLeafForPartialPath,
  findLeafByPath,
  getCachedLeafCategoryNames,
  getSiblingSegments,
  resolveChannelIdForSubcategory,
} from '../offered.ts';
import { classifyProductName, scheduleAiTaxonomyFallback, searchChannelLeaves } from './classifier.ts';
import { parseProductNameHints } from './name-hints.ts';
import * as platform from './platform-catalog.ts';
import { buildSpecPrefillFromName } from './spec-prefill.ts';

const { cloud, storeId, setOnline } = useSyncedDevice();

// The first call fills the cache; all up to `setOnline(true)` must then work from it.
test('the tree is fetched once and then serves offline', async () => {
  await platform.getGlobalTaxonomyIndex();
  setOnline(false);
  const index = (await platform.getGlobalTaxonomyIndex())!;
  // Case and stray spaces in a path don't matter.
  const water = findLeafByPath(index, ['groceries', ' DRINKS', 'Water'])!;
  expect(getCachedLeafCategoryNames().get(water.id)).toBe('Drinks');
  // "Drinks" is a step on the way and no leaf, so the exact lookup finds nothing while the partial
  // one settles on a leaf below it.
  expect(findLeafByPath(index, ['Groceries', 'Drinks'])).toBeNull();
  expect(findBestLeafForPartialPath(index, ['Groceries', 'Drinks'])).toBe(water);
  // At depth 0 the parent path is empty, so the siblings are all top-level names, in order.
  expect(getSiblingSegments(index, ['Hardware'], 0)).toEqual(['Groceries', 'Hardware', 'Household']);
  expect(searchChannelLeaves(index, 'palm oil', 1)).toMatchObject([{ name: 'Palm oil' }]);
  expect(await classifyProductName(null, 'Sardines 400g tin', { storeId })).toMatchObject({ source: 'local' });
  // No leaf scores enough and the cloud is out of reach: the failed request must end in null, not
  // in an error.
  expect(await classifyProductName(null, 'Zzyx', { storeId })).toBeNull();
  setOnline(true);
  const [groceries] = await platform.fetchPlatformChannels();
  expect(await resolveChannelIdForSubcategory(water.id)).toBe(groceries?.id);
});

test('the cloud is asked about a name that the device cannot place, and only about the last one typed', async () => {
  // The local score stays below 0.5 here, which is what lets the request go out.
  const suggested = await classifyProductName(null, 'Sunfizz cola 500ml', { storeId });
  expect(suggested).toMatchObject({ source: 'api', leaf: { name: 'Soft drinks' } });
  const onMatch = vi.fn();
  // The three calls fall within one typing pause, so only "Padlock" may be sent, with a single
  // callback.
  for (const name of ['Pad', 'Padl', 'Padlock']) scheduleAiTaxonomyFallback(null, storeId, name, onMatch);
  await expect.poll(() => onMatch).toHaveBeenCalled();
  expect(onMatch.mock.calls).toMatchObject([[{ source: 'ai', leaf: { name: 'Padlocks' } }]]);
  expect(await cloud.requests('*taxonomy-match')).toHaveLength(1);
});

test('an older cloud gives the channels as categories, and a name fills only the empty fields', async () => {
  // Labels are left out on purpose in all but one field: the schema must fill them in before
  // `guess` reads them.
  const fields = [
    { key: 'pack_size' },
    { key: 'packaging', field_type: 'select', enum_options: ['Glass bottle'] },
    { key: 'brand', field_type: 'list', enum_options: ['Other'] },
    { key: 'maker', label: 'Brand name' },
    { key: 'volume' },
  ];
  const missing = () => new Response('{}', { status: 404 });
  // Every path but the channels one gets the same reply; each schema picks out the part it knows.
  // The reply has no schema version, hence the 1 below.
  resetDevice(({ path }) => (path.endsWith('/channels') ? missing() : { categories: [{ id: 'c1' }], fields }));
  expect(await platform.fetchPlatformChannels(true)).toMatchObject([{ id: 'c1' }]);
  // `volume` matches a size field, but its 0 is an answer and stays. `brand` offers only "Other",
  // so "volta" fits no option and the field is left out.
  const { specValues, schemaVersion } = await buildSpecPrefillFromName('s1', 'Volta 1.5 L bottle pack', { volume: 0 });
  expect(specValues).toEqual({ pack_size: '1.5L', packaging: 'Glass bottle', maker: 'Volta', volume: 0 });
  expect(schemaVersion).toBe(1);
  expect(parseProductNameHints('Pecan 5lb')).toMatchObject({ sizeText: '5l', packagingHint: 'Can' });
});
