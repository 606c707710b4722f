/*
 * Edits one product's listings at all its outlets: a switch per outlet and, where it is on, an
 * optional branch price. Edits live in a local draft that is tied to the listings array they began
 * from, and saving hands the complete set of rows to the owner. The owner filters, stores and
 * reloads; new listings coming back as a prop end the draft.
 */
import { useState } from 'react';
import { PageName } from '#features/shell/page-name.tsx';
import { formatPrice } from '#lib/money.ts';
import type { StoreListingRow } from '#services/catalog/masters.ts';
import { formatCents } from '#services/catalog/money-cells.ts';
import type { TierPrice } from '#services/catalog/units/volume-tiers.ts';
import type { ProductListing } from '#services/cloud/business/listings.ts';
import { Banner, Button, Grid, Row, Stack, Switch, Text } from '#ui/index.ts';
import { useBusinessCurrency, useOutletCurrency } from '../../use-outlet-picker.ts';
import { BranchName, BranchPriceField } from './branch-parts.tsx';

/**
 * The listings array doubles as the draft's version, so the owner must pass the same array until
 * the data really changes. A copy made on every render would throw away each edit.
 */
interface ListingsEditorProps {
  listings: readonly ProductListing[];
  basePriceCents: number;
  volumePrices?: readonly TierPrice[];
  saving: boolean;
  /** All rows, also those switched off. */
  onSave(rows: StoreListingRow[]): void;
}

export function ProductStoreListingsEditor({
  listings,
  basePriceCents,
  volumePrices,
  saving,
  onSave,
}: ListingsEditorProps) {
  // Remembers the array the edits were made on. After a reload the reference differs, the old
  // draft is ignored, and no effect is needed to reset it.
  const [draft, setDraft] = useState<{ of: typeof listings; rows: (ProductListing & StoreListingRow)[] }>();
  // Without a valid draft the rows are derived from the listings, with the cents turned into the
  // text that the price field edits.
  const rows =
    draft?.of === listings
      ? draft.rows
      : listings.map((each) => ({ ...each, price_ghs: formatCents(each.price_cents) }));
  const currency = useBusinessCurrency();
  const currencyAt = useOutletCurrency();
  // The first edit copies all derived rows into the draft; later ones build on that draft. Only
  // the row with the given store id gets a new object.
  const change = (storeId: string, changes: Partial<StoreListingRow>) =>
    setDraft({ of: listings, rows: rows.map((row) => (row.store_id === storeId ? { ...row, ...changes } : row)) });

  // Stands below the hooks, which have to run on every render.
  if (rows.length === 0) {
    return (
      <Text as="p" tone="muted">
        No outlets on this catalog yet. Assign the catalog to a shop under <PageName of="/merchant/outlet-assets" /> —
        products list there by default, then delist here if needed.
      </Text>
    );
  }
  // Switching a branch off hides its price field but leaves price_ghs in the row, so switching it
  // on again brings the typed price back, and a save sends it either way. The warning follows the
  // draft and appears as soon as the last switch goes off.
  return (
    <Stack>
      <Text as="p" variant="sm" tone="muted">
        Products are listed by default. Turn a branch off to delist it from that shop. Leave price blank to use the
        catalog price ({formatPrice(basePriceCents, currency)}).
      </Text>
      {!rows.some(({ is_active }) => is_active) && (
        <Banner tone="warning">
          This item is delisted everywhere. Turn a branch on only if you want it to sell there again.
        </Banner>
      )}
      <Grid min={280} gap="group" align="start">
        {rows.map((row) => (
          <Stack key={row.store_id} gap="sm" role="group" aria-label={row.store_name ?? undefined}>
            <Row>
              <BranchName branch={row} />
              <Switch
                aria-label={`Sell at ${row.store_name}`}
                checked={row.is_active}
                onChange={(is_active) => change(row.store_id, { is_active })}
              />
            </Row>
            {row.is_active && (
              <BranchPriceField
                label={`Branch price (${currencyAt(row.store_id)}) — optional`}
                placeholder={`Same as catalog (${formatPrice(basePriceCents, currencyAt(row.store_id))})`}
                volumePrices={volumePrices}
                value={row.price_ghs}
                onChange={(price_ghs) => change(row.store_id, { price_ghs })}
              />
            )}
          </Stack>
        ))}
      </Grid>
      <Button title="Save branch listings" needsNetwork loading={saving} onPress={() => onSave(rows)} />
    </Stack>
  );
}
