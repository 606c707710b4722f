/*
 * Leads from a product's name to a platform category and on to that category's specification
 * fields. The name yields a suggestion, which the user accepts from the banner or passes over for
 * the list; both ways end in `pick`, which writes the category into `value`. The new category id
 * then loads its field schema, and once that is there an effect writes the schema's version and
 * any values guessed from the name back through `onChange`. The owner holds `value`, so each step
 * must spread it to keep the fields it doesn't touch.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { attempt } from '#lib/attempt.ts';
import {
  cancelAiTaxonomyFallback,
  classifyProductName,
  scheduleAiTaxonomyFallback,
} from '#services/catalog/taxonomy/classifier.ts';
import { specSchemaQuery, taxonomyIndexQuery } from '#services/catalog/taxonomy/queries.ts';
import { buildSpecPrefillFromName } from '#services/catalog/taxonomy/spec-prefill.ts';
import type { ProductTaxonomyValue } from '#services/catalog/taxonomy/spec-values.ts';
import { leafLabel, type TaxonomyLeaf } from '#services/catalog/taxonomy/taxonomy-index.ts';
import { Banner, Button, LoadState, SearchField, Section, Stack, Text } from '#ui/index.ts';
import { DynamicSpecForm } from './dynamic-spec-form.tsx';
import { LeafListPicker } from './leaf-list-picker.tsx';

/**
 * Counted after trimming: "ab " has 2 characters and gets no suggestion, "tea" has 3 and is
 * classified.
 */
export const SHORTEST_TELLING_NAME = 3;

interface SmartProductClassifierProps {
  channelId?: string | null;
  storeId?: string | null;
  productName: string;
  value: ProductTaxonomyValue;
  onChange(value: ProductTaxonomyValue): void;
  isOnline: boolean;
}

/**
 * Looks up one category for the current name and starts over whenever the name, channel, store or
 * connection changes. It returns undefined while nothing has been found.
 */
function useSuggestedLeaf({ channelId = null, storeId, productName, isOnline }: SmartProductClassifierProps) {
  const [leaf, setLeaf] = useState<TaxonomyLeaf>();
  useEffect(() => {
    // The old suggestion goes at once, so the banner doesn't offer a category for the previous
    // name while the new one is looked up.
    setLeaf(undefined);
    if (!isOnline || productName.trim().length < SHORTEST_TELLING_NAME) return;
    // Belongs to this run of the effect alone. An answer that arrives after the name has changed
    // finds it false and is dropped, so a slow lookup can't overwrite a newer one.
    let wanted = true;
    const classify = () => classifyProductName(channelId, productName, { storeId });
    void attempt('[platform-catalog] No suggestion:', classify).then((match) => {
      if (!wanted) return;
      // A match settles it, and so does a miss without a store, because the fallback needs a store
      // id. Otherwise the fallback is scheduled and may set the leaf later.
      if (match || !storeId) setLeaf(match?.leaf);
      else scheduleAiTaxonomyFallback(channelId, storeId, productName, (late) => wanted && setLeaf(late?.leaf));
    });
    // Runs before the next lookup and on unmount: the flag silences answers already under way, and
    // the cancel call withdraws the scheduled fallback.
    return () => {
      wanted = false;
      cancelAiTaxonomyFallback();
    };
  }, [channelId, storeId, productName, isOnline]);
  return leaf;
}

/** Finds a product's platform category, by suggestion or from the list, and asks for that category's fields. */
export function SmartProductClassifier(props: SmartProductClassifierProps) {
  const { productName, value, onChange, isOnline } = props;
  const leafId = value.subcategoryId;
  const [search, setSearch] = useState('');
  // Remembers the category picked since this component was mounted, which tells a fresh choice
  // from one that came in with `value`.
  const [pickedId, setPickedId] = useState<string>();
  const suggested = useSuggestedLeaf(props);
  // Serves only the hint over the fields, so the form doesn't wait for the index: until it has
  // loaded, the hint is simply absent.
  const chosen = useCloudQuery(taxonomyIndexQuery, {}).data?.leaves.find(({ id }) => id === leafId);
  const schema = useCloudQuery(specSchemaQuery, leafId ? { leafId } : null);

  function pick({ id }: TaxonomyLeaf): void {
    // Picking the current category again must change nothing, because the lines below would wipe
    // the values already entered.
    if (id === leafId) return;
    setPickedId(id);
    // The old values answer the old category's fields, so they are emptied along with the change.
    // Version 1 holds the place until `adopt` writes the version of the loaded schema.
    onChange({ ...value, subcategoryId: id, specSchemaVersion: 1, specValues: {} });
  }

  // Only a category that was picked here is filled from the name: a field that somebody emptied stays empty.
  const guess = useEffectEvent(async (id: string) => id === pickedId && buildSpecPrefillFromName(id, productName));
  // Existing values are spread last and win: with a guess of { size: '1 l' } and an entry of {
  // size: '2 l' }, the result keeps '2 l'.
  const adopt = useEffectEvent((specSchemaVersion: number, guessed = {}) =>
    onChange({ ...value, specSchemaVersion, specValues: { ...guessed, ...value.specValues } }),
  );
  // Undefined until the schema has loaded, which holds back the effect below; a schema with a
  // version of 0 or none counts as version 1.
  const version = schema.data && (schema.data.schema_version || 1);
  // Depends on the category and version only. `guess` and `adopt` are effect events, so they read
  // the latest `value` and name without being dependencies; otherwise each `onChange` would start
  // the effect again. The version is adopted even when there is no guess, as for a category that
  // wasn't picked here.
  useEffect(() => {
    if (!leafId || !version) return;
    let wanted = true;
    void guess(leafId).then((prefill) => wanted && adopt(version, prefill ? prefill.specValues : {}));
    return () => {
      wanted = false;
    };
  }, [leafId, version]);

  // Comes after all the hooks, since React needs the same hooks to run on each render, online or
  // not.
  if (!isOnline) return null;
  return (
    <Stack gap="group">
      <Stack>
        {suggested && suggested.id !== leafId && (
          <Banner
            icon="sparkles-outline"
            title="Suggested"
            action={<Button size="sm" variant="outline" title="Use this" onPress={() => pick(suggested)} />}
          >
            {leafLabel(suggested)}
          </Banner>
        )}
        <SearchField washed placeholder="Search categories" value={search} onChange={setSearch} />
        <LeafListPicker selectedId={leafId} search={search} onSelect={pick} />
      </Stack>
      {leafId && (
        <Section title="Specifications" hint={chosen && leafLabel(chosen)}>
          <LoadState
            shape="form"
            of={schema}
            empty={<Text tone="muted">This category asks for none.</Text>}
            isEmpty={({ fields }) => fields.length === 0}
          >
            {({ fields }) => (
              <DynamicSpecForm
                fields={fields}
                values={value.specValues}
                onChange={(key, next) => onChange({ ...value, specValues: { ...value.specValues, [key]: next } })}
              />
            )}
          </LoadState>
        </Section>
      )}
    </Stack>
  );
}
