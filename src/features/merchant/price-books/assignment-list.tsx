/*
 * Lists partners as cards and lets the user give each one a price book, warning when the choice
 * would leave members on public prices. AssignmentList remembers which card is open, at most one
 * at a time. Each AssignmentRow holds its own unsaved choice and stays mounted when closed, so the
 * choice survives folding the card. Saving sends the choice, refreshes the partner queries and
 * then clears it.
 */
import { useState } from 'react';
import { failureDialog } from '#features/partners/partners-frame.tsx';
import type { PartnersScope } from '#features/partners/use-partners-scope.ts';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { useOpened } from '#features/shared/use-opened.ts';
import { router } from '#features/shell/navigation.tsx';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { nowMs } from '#lib/time.ts';
import { previewTill, WHY_PUBLIC_PRICES } from '#services/catalog/till-preview.ts';
import { bookNamesOf, partnerBookSummary } from '#services/partners/partner-text.ts';
import { type Partner, updatePartner } from '#services/partners/partners-api.ts';
import type { PriceBook } from '#services/partners/price-books-api.ts';
import { partnerQuery, partnersQuery } from '#services/partners/queries.ts';
import { Banner, Button, Card, FilterChip, ListRow, Row, reveal, Stack, showInfo, Text, useAction } from '#ui/index.ts';
import { bookFacts } from './books-section.tsx';

interface Lists {
  scope: PartnersScope;
  books: PriceBook[];
}

export function AssignmentList({
  partners,
  initialPartnerId,
  ...lists
}: Lists & { partners: Partner[]; initialPartnerId?: string }) {
  // The initial id only sets the starting state. Pressing the open card closes it, and pressing
  // another moves the opening there.
  const [openId, setOpenId] = useState(initialPartnerId);
  return partners.map((partner) => (
    <AssignmentRow
      key={partner.id}
      {...lists}
      partner={partner}
      isOpen={partner.id === openId}
      onToggle={() => setOpenId(partner.id === openId ? undefined : partner.id)}
    />
  ));
}

function AssignmentRow(props: Lists & { partner: Partner; isOpen: boolean; onToggle(): void }) {
  const { scope, books, partner, isOpen } = props;
  // Null is "No book"; undefined is no choice yet.
  const [pending, setPending] = useState<string | null>();
  // Sent with the save as the book the user started from, next to the new choice.
  const opened = useOpened(partner.price_book_id, pending !== undefined);
  // A `??` would be wrong here: if the partner has book A and the user picks "No book", pending is
  // null and must win over A.
  const choice = pending === undefined ? partner.price_book_id : pending;
  // Undefined for "No book" and for an id that is not in the list; the facts and the warning are
  // then left out.
  const chosen = books.find(({ id }) => id === choice);
  const today = businessDateInTimezone(nowMs());
  // Runs the till preview on a copy of the partner that carries the unsaved choice, so the warning
  // changes with each chip pressed. A reason without a text gives no warning.
  const whyPublic = WHY_PUBLIC_PRICES[previewTill({ ...partner, price_book_id: choice }, [], books, today).book.reason];

  const save = useAction(async () => {
    try {
      await updatePartner(scope.storeId, partner.id, {
        price_book_id: choice,
        loaded: { price_book_id: opened },
      });
      // Refreshing comes first. If the choice were cleared before that, the card would jump back
      // to the old book until the new data arrived.
      await refreshQueries(partnersQuery, partnerQuery);
      setPending(undefined);
      showInfo('Price book saved', 'Tills pick up the new book on their next sync.');
    } catch (error) {
      // The pending choice is left in place, so the user can press Save again.
      failureDialog('Price book', 'Could not save the price book.')(error);
    }
  });

  // A null id stands for "No book". Pressing a chip only sets the pending choice; nothing is sent
  // until Save.
  const chip = (id: string | null, label: string) => (
    <FilterChip
      key={id}
      label={label}
      selected={id === choice}
      disabled={!scope.canUpdate}
      onPress={() => setPending(id)}
    />
  );
  const preview = () => router.push({ pathname: '/merchant/partners/till-preview', params: { partnerId: partner.id } });

  // Inactive books are hidden unless chosen, so the current choice stays visible with "(inactive)"
  // after its name. Comparing by identity works because `chosen` was found in the same array. Save
  // is off while the choice equals the stored book, including after the user has gone back to it.
  return (
    <Card padded={false}>
      <ListRow
        title={partner.name}
        subtitle={partnerBookSummary(partner, bookNamesOf(books))}
        note={isOpen ? 'Close' : 'Change'}
        noteTone="primary"
        onPress={props.onToggle}
      />
      {isOpen && (
        <Stack ref={reveal} padding="md">
          <Row wrap>
            {chip(null, 'No book')}
            {books
              .filter((book) => book.is_active || book === chosen)
              .map(({ id, name, is_active }) => chip(id, is_active ? name : `${name} (inactive)`))}
          </Row>
          {chosen && (
            <Text variant="sm" tone="muted">
              {chosen.name} · {bookFacts(chosen)}
            </Text>
          )}
          {chosen && whyPublic && <Banner tone="warning">{whyPublic} Members pay public prices today.</Banner>}
          <Row justify="end">
            <Button size="sm" variant="secondary" title="Till preview" onPress={preview} />
            {scope.canUpdate && (
              <Button
                size="sm"
                title={save.busy ? 'Saving…' : 'Save'}
                disabled={save.busy || choice === partner.price_book_id}
                onPress={save.run}
              />
            )}
          </Row>
        </Stack>
      )}
    </Card>
  );
}
