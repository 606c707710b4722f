/*
 * Previews the prices and terms a partner's members get at this outlet today. The screen settles
 * on one partner, from the user's pick, the route or the first in the list, and waits for both
 * partners and price books before showing Preview. Preview asks previewTill which book and terms
 * apply, and either explains why public prices are charged or shows the terms and hands the book's
 * id to BookPrices. BookPrices then reads that book's prices and compares each with the public
 * one.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { businessDateInTimezone } from '#lib/calendar/index.ts';
import { holdsSearch } from '#lib/search.ts';
import { nowMs } from '#lib/time.ts';
import { bookPriceKey } from '#services/catalog/price-book.ts';
import { previewTill, WHY_PUBLIC_PRICES } from '#services/catalog/till-preview.ts';
import { formatPartnerMoney, sortPartnersForList } from '#services/partners/partner-text.ts';
import type { Partner } from '#services/partners/partners-api.ts';
import type { PriceBook } from '#services/partners/price-books-api.ts';
import { bookPricesQuery, partnersQuery, priceBooksQuery } from '#services/partners/queries.ts';
import { Banner, Card, KeyValueList, ListRow, LoadState, SearchField, Section, VirtualList } from '#ui/index.ts';
import { PartnerSelect } from './partner-select.tsx';
import { PartnersPage, useGatedScope } from './partners-frame.tsx';
import { NoPartners } from './partners-list-screen.tsx';

export function TillPreviewScreen() {
  const { storeId, canReadBooks } = useGatedScope();
  const linked = useRouteParams().partnerId;
  // Each pick remembers the link it was made under, so a later link can be told apart from the one
  // the user has already moved away from.
  const [chosen, setChosen] = useState<{ id: string; linked?: string }>();
  const read = useCloudQuery(partnersQuery, { storeId });
  // Without the right to read books no arguments are given, and the screen shows the access banner
  // in place of this read's result.
  const books = useCloudQuery(priceBooksQuery, canReadBooks ? { storeId } : null);
  const partners = sortPartnersForList(read.data ?? []);
  // Opened with link p1, picking p2 stores p2 under p1 and p2 wins. If the link then becomes p3,
  // the stored p1 no longer matches and p3 is shown. With no link both sides are undefined, so the
  // pick holds.
  const wanted = chosen && chosen.linked === linked ? chosen.id : linked;
  // An id that is not in the list falls back to the first partner in sorted order. The result is
  // undefined only when the list is empty, hence the check before rendering.
  const partner = partners.find(({ id }) => id === wanted) ?? partners[0];
  return (
    <PartnersPage subtitle="What a member is charged here today, once the till has synced.">
      <LoadState of={read} empty={<NoPartners reason="Create a partner first, then see its prices here." />}>
        {() =>
          partner && (
            <>
              <PartnerSelect partners={partners} value={partner.id} onChange={(id) => setChosen({ id, linked })} />
              {canReadBooks ? (
                <LoadState of={books}>
                  {(all) => <Preview partner={partner} partners={partners} books={all} />}
                </LoadState>
              ) : (
                <Banner title="No access to price books">Ask a manager or owner to give you price book access.</Banner>
              )}
            </>
          )
        }
      </LoadState>
    </PartnersPage>
  );
}

function Preview({ partner, partners, books }: { partner: Partner; partners: Partner[]; books: PriceBook[] }) {
  const { currency } = useGatedScope();
  // The date is today's business date rather than the device's raw time. The whole partner list
  // goes in as well as the chosen partner, because a book or term can come from the parent.
  const { book, terms } = previewTill(partner, partners, books, businessDateInTimezone(nowMs()));
  // Without a book there are no member prices to list, so the reason is shown and the terms are
  // left out. Past this point the id is set, as BookPrices requires.
  if (!book.price_book_id) {
    return (
      <Banner tone="warning" title="Members pay public prices">
        {WHY_PUBLIC_PRICES[book.reason]} Its minimum order, notices and coupons do not apply either.
      </Banner>
    );
  }
  // A term taken from the parent names it, such as "Trade (from Head Office)". The partner's own
  // term stands alone, and a missing one reads "None".
  const whose = (text: string | null, isParents: boolean) =>
    isParents ? `${text} (from ${partner.parent_name})` : (text ?? 'None');
  // A minimum of 0 is treated like a missing one, so no zero amount is shown as a minimum order.
  const minimum = terms.minimum_order_cents ? formatPartnerMoney(terms.minimum_order_cents, currency) : null;
  return (
    <>
      <Card>
        <KeyValueList
          items={[
            { label: 'Price book', value: whose(book.price_book_name, book.uses_parent_book), strong: true },
            { label: 'Minimum order', value: whose(minimum, terms.uses_parent_minimum_order) },
            { label: 'Notices', value: whose(terms.notices, terms.uses_parent_notices) },
          ]}
        />
      </Card>
      <BookPrices bookId={book.price_book_id} />
    </>
  );
}

function BookPrices({ bookId }: { bookId: string }) {
  const { storeId, currency } = useGatedScope();
  const prices = useCloudQuery(bookPricesQuery, { storeId, bookId });
  const [search, setSearch] = useState('');
  // A product is found by name, sku or barcode, on the rows already read. The empty text below
  // depends on the trimmed search, so typing only spaces does not count as a search.
  const found = prices.data?.filter(({ name, sku, barcode }) => holdsSearch(search, name, sku, barcode)) ?? [];
  return (
    <Section title="Member prices" hint="Everything else sells at this outlet's usual price.">
      <SearchField data-wants-codes placeholder="Search products" value={search} onChange={setSearch} />
      <LoadState
        of={prices}
        isEmpty={() => found.length === 0}
        empty={search.trim() ? 'No book price matches.' : 'This book has no prices yet.'}
      >
        {() => (
          <VirtualList
            surface
            label="Member prices"
            rows={found}
            keyExtractor={(row) => bookPriceKey(row.product_id, row.uom_id)}
            renderRow={(row) => {
              // The outlet's own price comes before the general public one. Only null or undefined
              // falls through, so an outlet price of 0 still counts.
              const publicCents = row.outlet_price_cents ?? row.public_price_cents;
              // With an outlet price of 900, a public price of 1000 and a book price of 950, the
              // comparison is 950 against 900 and the row is marked dearer. Without a known public
              // price nothing is marked.
              const isDearer = publicCents !== null && (row.book_price_cents ?? 0) > publicCents;
              return (
                <ListRow
                  title={row.name}
                  subtitle={row.unit_label}
                  value={formatPartnerMoney(row.book_price_cents, currency)}
                  note={`${isDearer ? 'Dearer than public' : 'Public'} ${formatPartnerMoney(publicCents, currency)}`}
                  noteTone={isDearer ? 'warning' : undefined}
                />
              );
            }}
          />
        )}
      </LoadState>
    </Section>
  );
}
