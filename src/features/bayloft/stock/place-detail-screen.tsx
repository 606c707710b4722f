/*
 * Shows one Floor or warehouse, found by the id in the route, behind a set of tabs. The screen
 * resolves the place and holds the active tab, and passes both down. Stock and Ledger are lists
 * drawn from provider data; the other tabs show a card that opens another screen with this place
 * filled in. An id that matches no location ends in a short message instead of the tabs.
 */
import { useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { Chips } from '#features/shared/chips.tsx';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { type BayloftPlace, baseUom, byId, docTypeLabel, formatGhs, qtyAt, qtyTotal } from '#services/bayloft/model.ts';
import { movementDocumentListSubtitle } from '#services/bayloft/movement-words.ts';
import { documentsTouchingPlace, movementDocumentKey } from '#services/bayloft/movements.ts';
import { Card, FORM_SCREEN_DEFAULT_MAX_WIDTH, ListRow, Stack, Text, VirtualList } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftScreen } from '../kit/bayloft-screen.tsx';

/**
 * `as const` keeps the ids as literals, from which the Tab type is derived. A new id without its
 * own branch in PlaceTab fails to compile, because it would reach Shortcut, which accepts only
 * three of them.
 */
const TABS = [
  { id: 'stock', label: 'Stock' },
  { id: 'receive', label: 'Receive' },
  { id: 'transfer', label: 'Transfer' },
  { id: 'count', label: 'Count' },
  { id: 'ledger', label: 'Ledger' },
] as const;

type Tab = (typeof TABS)[number]['id'];

function Shortcut({
  to,
  place: { id, name, locationType },
}: {
  to: 'receive' | 'transfer' | 'count';
  place: BayloftPlace;
}) {
  const [title, text] = {
    receive: [`Receive into ${name}`, 'Opens Receive with this destination selected.'],
    transfer: [`Transfer involving ${name}`, 'Typical replenishment is warehouse to Floor. Opens Transfer.'],
    count: [`Count ${name}`, 'Physical Count on this Floor or warehouse. Posting it changes the stock.'],
  }[to];
  // A warehouse is taken as the start of a transfer and any other place as its end. Warehouse w1
  // gives fromPlaceId: w1, while a Floor f1 gives toPlaceId: f1.
  const end = locationType === 'warehouse' ? 'fromPlaceId' : 'toPlaceId';
  // Only a transfer has two ends to tell apart; Receive and Count both expect the plain placeId
  // param.
  const params = { [to === 'transfer' ? end : 'placeId']: id };
  return (
    <Card onPress={() => router.push({ pathname: `/bayloft/${to}`, params })}>
      <Stack gap={2}>
        <b>{title}</b>
        <Text tone="muted">{text}</Text>
      </Stack>
    </Card>
  );
}

function PlaceTab({ tab, place }: { tab: Tab; place: BayloftPlace }) {
  const { products, balances, documents } = useBayloft();
  // Called before the branches below so that the hooks run in the same order whichever tab is
  // active.
  const seesCost = useSeesCost();
  if (tab === 'ledger') {
    return (
      <VirtualList
        surface
        label="Ledger"
        rows={documentsTouchingPlace(documents, place.id)}
        keyExtractor={({ type, id }) => movementDocumentKey(type, id)}
        empty={`No documents touch ${place.name} yet.`}
        renderRow={(document) => (
          <ListRow title={docTypeLabel(document.type)} subtitle={movementDocumentListSubtitle(document)} />
        )}
      />
    );
  }
  // With Ledger handled above and Stock excluded here, the type of `tab` is narrowed to the three
  // ids that Shortcut takes.
  if (tab !== 'stock') return <Shortcut to={tab} place={place} />;
  return (
    <VirtualList
      surface
      label="Stock"
      rows={products}
      empty="No stock rows"
      renderRow={(product) => {
        const { id, name, unitCostGhs } = product;
        // Quantity at this place only; the caption sets it beside the total over the whole store.
        const here = qtyAt(balances, id, place.id);
        const quantity = (count: number) => countText({ quantity: count, unit: baseUom(product).label });
        const caption = `Here ${quantity(here)} · Store total ${quantity(qtyTotal(balances, id))}`;
        // The money value covers this place, not the store total: 4 here at a unit cost of 2.50
        // gives 10.00, even when the store holds 9. Without the right to see costs the value is
        // left out.
        return <ListRow title={name} subtitle={caption} value={seesCost ? formatGhs(here * unitCostGhs) : undefined} />;
      }}
    />
  );
}

export function PlaceDetailScreen() {
  const place = byId(useBayloft().locations, useRouteParams().id);
  // Must stay above the early return: the place can turn up in a later render, and React needs the
  // same hooks in each one.
  const [tab, setTab] = useState<Tab>('stock');
  if (!place) {
    return (
      <BayloftScreen>
        <p>That Floor or warehouse is not available at this outlet.</p>
      </BayloftScreen>
    );
  }
  return (
    <BayloftScreen
      title={place.name}
      subtitle={place.locationType === 'floor' ? 'Sellable Floor. Sales deduct from here.' : 'Warehouse. Not sellable.'}
      maxWidth={FORM_SCREEN_DEFAULT_MAX_WIDTH}
    >
      {place.locationType === 'warehouse' ? (
        <p className="muted">
          Add another warehouse in Control Centre Warehouses. Bayloft does not create warehouses. A warehouse is renamed
          in Control Centre, not here.
        </p>
      ) : (
        <p className="muted">Floor is created with the store. It stays Floor, not a warehouse.</p>
      )}
      <Chips label={place.name} options={TABS} value={tab} onChange={setTab} />
      <PlaceTab tab={tab} place={place} />
    </BayloftScreen>
  );
}
