// The categories that all businesses share. Once fetched, a list is kept until somebody forces it anew.
import * as v from 'valibot';
import { attemptSync } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, flag, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';
import { buildChannelTaxonomyIndex, type TaxonomyLeaf } from './taxonomy-index.ts';

const TAG = '[platform-catalog]';
const CACHE_KEY = 'platform_catalog_cache_v3';

/**
 * Only the id is required; a null name becomes empty text.
 */
const named = { id: v.string(), name: v.nullish(v.string(), '') };
const Categories = listOf(v.looseObject(named));
const Leaves = listOf(
  v.looseObject({ ...named, breadcrumb_path: textOrNull, slug: textOrNull, parent_id: textOrNull }),
);

/**
 * Malformed options fall back to an empty list, so they don't cost the whole schema. A field
 * without a usable key still fails it.
 */
const SpecField = v.looseObject({
  key: v.string(),
  label: v.nullish(v.string(), ''),
  field_type: v.nullish(v.string(), 'text'),
  enum_options: v.fallback(listOf(v.string()), []),
  is_required: flag,
  ...v.entriesFromList(['id', 'unit', 'placeholder', 'help_text'], textOrNull),
});

const SpecSchema = v.object({ schema_version: v.nullish(numeric, 0), fields: listOf(SpecField) });

const byId = <Item extends v.GenericSchema>(item: Item) => v.nullish(v.record(v.string(), item), {});

/**
 * Every field needs a default, because `savedCategories` parses an empty object when nothing is
 * stored or the stored value can't be read.
 */
const Cache = v.object({
  channels: Categories,
  /** The same list under its older name. */
  categories: Categories,
  subcategoriesByCategory: byId(Categories),
  leavesByChannel: byId(Leaves),
  allLeaves: Leaves,
  schemasBySubcategory: byId(SpecSchema),
  fetchedAt: v.nullish(v.number(), 0),
});

type Cache = v.InferOutput<typeof Cache>;
export type PlatformCategory = Cache['channels'][number];
export type SpecField = v.InferOutput<typeof SpecField>;
export type SpecSchema = v.InferOutput<typeof SpecSchema>;

/**
 * The working copy that all functions here share. It stays undefined until the first read.
 */
let loaded: Cache | undefined;

/**
 * Reads storage on the first call only and answers from memory afterwards. A cache that fails to
 * parse is logged and replaced by an empty one, so the lists are fetched again.
 */
export function savedCategories(): Cache {
  if (loaded) return loaded;
  const read = () => v.parse(Cache, keyValueStorage.getJson(CACHE_KEY) ?? {});
  const stored = attemptSync(`${TAG} Could not read the saved categories:`, read) ?? v.parse(Cache, {});
  // A cache that has only the older name fills both, and from here on the two fields hold the same
  // list.
  const channels = stored.channels.length > 0 ? stored.channels : stored.categories;
  loaded = { ...stored, channels, categories: channels };
  return loaded;
}

/**
 * Merges at the top level only: a caller that changes one entry of a map must pass the whole map.
 * Memory is updated before storage, so a failed write still leaves the new lists usable until the
 * app restarts.
 */
function remember(changes: Partial<Cache>): void {
  loaded = { ...savedCategories(), ...changes };
  attemptSync(`${TAG} Could not save the categories:`, () => keyValueStorage.setJson(CACHE_KEY, loaded));
}

const get = <Entries extends v.ObjectEntries>(path: string, entries: Entries) =>
  checked(v.object(entries), apiClient.get(path));

/**
 * Any failure of the channels request leads to a try at the older categories path; if that fails
 * too, the call rejects and the saved lists stay as they were. This is the one place that sets
 * `fetchedAt`, so an index built before any channels were fetched carries 0.
 */
export async function fetchPlatformChannels(force = false): Promise<PlatformCategory[]> {
  if (!force && savedCategories().channels.length > 0) return savedCategories().channels;
  const lists = { channels: Categories, categories: Categories };
  const reply = await get('/platform-catalog/channels', lists).catch(() => get('/platform-catalog/categories', lists));
  // Either path may answer under either name; an empty `channels` yields to `categories`.
  const channels = reply.channels.length > 0 ? reply.channels : reply.categories;
  remember({ channels, categories: channels, fetchedAt: nowMs() });
  return channels;
}

export const fetchPlatformCategories = fetchPlatformChannels;

/**
 * A saved list that is empty doesn't count as known, so it is asked for again on the next call.
 */
export async function fetchSubcategories(categoryId: string, force = false): Promise<PlatformCategory[]> {
  const known = savedCategories().subcategoriesByCategory[categoryId];
  if (!force && known?.length) return known;
  const path = apiPath`/platform-catalog/categories/${categoryId}/subcategories`;
  const { subcategories } = await get(path, { subcategories: Categories });
  // The map is read again after the wait. Spreading a copy taken before it would lose entries that
  // other calls saved in the meantime.
  remember({ subcategoriesByCategory: { ...savedCategories().subcategoriesByCategory, [categoryId]: subcategories } });
  return subcategories;
}

export async function fetchChannelLeaves(channelId: string, force = false): Promise<TaxonomyLeaf[]> {
  const known = savedCategories().leavesByChannel[channelId];
  if (!force && known?.length) return known;
  const reply = await get(apiPath`/platform-catalog/channels/${channelId}/leaves`, { leaves: Leaves });
  // A leaf without a parent is given the channel itself as its parent. `fetchAllActiveLeaves` does
  // no such thing, so there the parent can stay null.
  const leaves = reply.leaves.map((leaf) => ({ ...leaf, parent_id: leaf.parent_id ?? channelId }));
  remember({ leavesByChannel: { ...savedCategories().leavesByChannel, [channelId]: leaves } });
  return leaves;
}

/**
 * Fetched apart from the lists by channel; forcing one does not refresh the other.
 */
export async function fetchAllActiveLeaves(force = false): Promise<TaxonomyLeaf[]> {
  if (force || savedCategories().allLeaves.length === 0) {
    remember({ allLeaves: (await get('/platform-catalog/leaves', { leaves: Leaves })).leaves });
  }
  return savedCategories().allLeaves;
}

export async function fetchSubcategorySchema(subcategoryId: string, force = false): Promise<SpecSchema> {
  const known = savedCategories().schemasBySubcategory[subcategoryId];
  // Unlike the lists, a saved schema counts even when it has no fields.
  if (!force && known) return known;
  const schema = await get(apiPath`/platform-catalog/subcategories/${subcategoryId}/schema`, SpecSchema.entries);
  remember({ schemasBySubcategory: { ...savedCategories().schemasBySubcategory, [subcategoryId]: schema } });
  return schema;
}

/**
 * Null instead of an index without leaves, so callers have one case to check for "no tree".
 */
const indexOver = (leaves: TaxonomyLeaf[], channelId: string, channelName: string) =>
  leaves.length > 0 ? buildChannelTaxonomyIndex(channelId, channelName, leaves, savedCategories().fetchedAt) : null;

/**
 * Doesn't fetch the channels: the name comes from the saved list, and is plain "Channel" when the
 * id isn't in it.
 */
export async function getChannelTaxonomyIndex(channelId: string, force = false) {
  const leaves = await fetchChannelLeaves(channelId, force);
  return indexOver(leaves, channelId, savedCategories().channels.find(({ id }) => id === channelId)?.name ?? 'Channel');
}

export const getGlobalTaxonomyIndex = async (force = false) =>
  indexOver(await fetchAllActiveLeaves(force), 'global', 'All channels');
