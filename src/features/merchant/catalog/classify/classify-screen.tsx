/*
 * Lets a merchant give a category to the products of an outlet that have none. The products come
 * from the local database, the categories from the cloud, and suggestions arrive as product cards
 * are drawn. What a product gets is settled by `choiceOf` from three sources: a pick by hand, a
 * suggestion and the default for the page. The cards, the count and the saving all go through it,
 * so what is shown is what is saved.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { counted } from '#lib/quantity.ts';
import { dotted, errorMessage } from '#lib/values.ts';
import { classifyLeavesQuery } from '#services/catalog/taxonomy/queries.ts';
import { classifyProducts, readUnclassifiedProducts, shortLeafLabel } from '#services/catalog/taxonomy/unclassified.ts';
import {
  Button,
  Card,
  EmptyState,
  FilterChip,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  Grid,
  LoadState,
  MetaTitle,
  Row,
  SelectField,
  Stack,
  StatusBadge,
  showErrorToast,
  showSuccessToast,
  Text,
  useAction,
  VirtualList,
} from '#ui/index.ts';
import { MerchantOutletPage } from '../../kit/index.ts';
import { SubcategoryPicker } from './subcategory-picker.tsx';
import { InSight, useSuggestions } from './use-suggestions.ts';

const ALL_CHANNELS = 'all';

/**
 * `Classify` is drawn only with an outlet, so its hooks can count on a `storeId`.
 */
export const ClassifyProducts = () => (
  <MerchantOutletPage
    maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
    subtitle="Give each product a category, for reports and the marketplace."
  >
    {(storeId) => (storeId ? <Classify storeId={storeId} /> : <EmptyState title="This business has no outlet yet" />)}
  </MerchantOutletPage>
);

function Classify({ storeId }: { storeId: string }) {
  const [channelId, setChannelId] = useState(ALL_CHANNELS);
  // Applies to products with neither a pick nor a suggestion. It is not copied into `picks`, so
  // changing it later changes all of those at once.
  const [defaultId, setDefaultId] = useState<string | null>(null);
  // Leaf ids by product id, for choices made on a card only: by its picker or by accepting its
  // suggestion.
  const [picks, setPicks] = useState<Record<string, string>>({});
  // Tells which button shows the work: one id is a card's own Save, more than one is Save all.
  const [savingIds, setSavingIds] = useState<string[]>([]);
  const { known, see, readAll } = useSuggestions(storeId);
  const outlet = useLocalQuery((db) => readUnclassifiedProducts(storeId, db), [storeId]);
  const taxonomy = useCloudQuery(classifyLeavesQuery, {});

  const { channels = [], all = null, byChannel = {} } = taxonomy.data ?? {};
  // A channel without an index of its own falls back to the index of all channels. Null until the
  // categories are loaded, which keeps the pickers and saving away.
  const index = byChannel[channelId] ?? all;
  // Looked up among all leaves and not in the chosen channel, so a choice keeps its label when the
  // channel is changed.
  const labelOf = (id: string | null) => shortLeafLabel(all?.leaves.find((leaf) => leaf.id === id));
  // A suggestion that equals the default offers nothing new and becomes null. Its card then says
  // "No suggestion", as it does for a product whose answer held none.
  const suggestionFor = (id: string) => (known[id]?.leafId === defaultId ? null : known[id]);
  // The pick wins over the suggestion, and the suggestion over the default. With default A and
  // suggestion B the product gets B, until somebody picks C. The second parameter lets `save` pass
  // in suggestions that this render does not have yet.
  const choiceOf = (id: string, suggestions = known) => picks[id] ?? suggestions[id]?.leafId ?? defaultId;
  const pick = (id: string, leafId: string) => setPicks((before) => ({ ...before, [id]: leafId }));

  const save = useAction(async (ids: string[]) => {
    setSavingIds(ids);
    try {
      // Save all may cover products whose cards were never drawn, so their suggestions are fetched
      // first. The answer is used directly, because `known` in this closure stays as it was when
      // the save began. A single save relies on what its card already shows.
      const suggestions = ids.length > 1 ? await readAll(ids) : known;
      const choices = ids.flatMap((id) => {
        // A product with no choice is left out instead of failing the rest. Of 10 products with 8
        // choices, 8 are sent and the message counts 8.
        const subcategoryId = choiceOf(id, suggestions);
        return subcategoryId ? { id, subcategoryId } : [];
      });
      // Reached only if the suggestions could be read. A failure there or here ends in the error
      // message, and the picks stay for another try.
      await classifyProducts(choices);
      showSuccessToast(`${counted(choices.length, 'product')} classified`);
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not save the classification'));
    }
  });

  function renderProduct({ id, name }: { id: string; name: string }) {
    const suggestion = suggestionFor(id);
    // The leaf's label comes first, then the reason that came with the suggestion, then a general
    // text, so the chip has words even for a leaf that is not among those loaded.
    const suggested = suggestion && (labelOf(suggestion.leafId) || suggestion.reason?.trim() || 'Suggested match');
    // A confidence of 0.874 becomes "87% · ". Without one, or with 0, the chip starts at the
    // label.
    const sureness = suggestion?.confidence ? `${Math.round(suggestion.confidence * 100)}% · ` : '';
    return (
      <InSight onSight={() => see(id)}>
        <Card>
          <Stack gap="sm">
            <Row>
              <Text weight="semiBold" lines={2}>
                {name}
              </Text>
              {picks[id] && ![suggestion?.leafId, defaultId].includes(picks[id]) && (
                <StatusBadge label="Custom" tone="primary" />
              )}
            </Row>
            {/* A suggestion comes late, and its line is there before it. */}
            <Row style={{ minHeight: 36 }}>
              {id in known && !suggestion && (
                <Text variant="sm" tone="muted">
                  No suggestion
                </Text>
              )}
              {suggestion && suggestion.leafId === choiceOf(id) && (
                <Text variant="sm" tone="muted">
                  {dotted('Suggested', suggestion.confidence && `${Math.round(suggestion.confidence * 100)}%`)}
                </Text>
              )}
              {suggestion && suggestion.leafId !== choiceOf(id) && (
                <FilterChip
                  icon="sparkles-outline"
                  label={`${sureness}${suggested}`}
                  aria-label={`Apply suggestion ${suggested}`}
                  onPress={() => pick(id, suggestion.leafId)}
                >
                  <Text weight="bold" variant="sm" tone="primary">
                    Use
                  </Text>
                </FilterChip>
              )}
            </Row>
            <Row wrap>
              {index ? (
                <SubcategoryPicker
                  index={index}
                  productName={name}
                  value={choiceOf(id)}
                  label={labelOf(choiceOf(id))}
                  onChange={(leafId) => pick(id, leafId)}
                />
              ) : (
                <Text tone="muted" style={{ flex: 1 }}>
                  No subcategories available
                </Text>
              )}
              <Button
                variant="secondary"
                icon="save-outline"
                title="Save"
                aria-label={`Save classification for ${name}`}
                needsNetwork
                disabled={!index || !choiceOf(id)}
                loading={save.busy && savingIds.includes(id)}
                onPress={() => save.run([id])}
              />
            </Row>
          </Stack>
        </Card>
      </InSight>
    );
  }

  // An empty list has two meanings: with a total above 0 all the products are classified, and with
  // 0 there are none here to classify.
  const done = outlet.data?.total ? (
    <EmptyState icon="checkmark-circle-outline" title="Every product has a category" />
  ) : (
    <EmptyState
      title="No products of this outlet here"
      description="Only products made at this outlet are listed, once it has been opened on this device."
    />
  );
  return (
    <LoadState of={outlet} shape="form" isEmpty={({ products }) => products.length === 0} empty={done}>
      {({ products, total }) => {
        const ids = products.map(({ id }) => id);
        // Null until there is an answer for each product, since a late suggestion could still
        // raise the number. The button then shows no count but can be pressed. With 5 products all
        // answered, 3 of them with a suggestion and no default or pick, it reads "Save all (3)".
        const count = ids.every((id) => id in known) ? ids.filter((id) => choiceOf(id)).length : null;
        return (
          <LoadState of={taxonomy} shape="form">
            {() => (
              <>
                <Grid min={260}>
                  <SelectField
                    label="Channel"
                    options={[
                      { id: ALL_CHANNELS, label: 'All channels' },
                      ...channels.map(({ id, name }) => ({ id, label: name })),
                    ]}
                    value={channelId}
                    onChange={setChannelId}
                  />
                  {index && (
                    <SubcategoryPicker
                      index={index}
                      value={defaultId}
                      label={labelOf(defaultId)}
                      onChange={setDefaultId}
                    />
                  )}
                </Grid>
                <Row wrap justify="space-between">
                  <MetaTitle>
                    {products.length} of {counted(total, 'product')} without a category
                  </MetaTitle>
                  <Button
                    title={count === null ? 'Save all' : `Save all (${count})`}
                    needsNetwork
                    disabled={!index || count === 0}
                    loading={save.busy && savingIds.length > 1}
                    onPress={() => save.run(ids)}
                  />
                </Row>
                <VirtualList label="Products" gap={8} rowHeight={140} rows={products} renderRow={renderProduct} />
              </>
            )}
          </LoadState>
        );
      }}
    </LoadState>
  );
}
