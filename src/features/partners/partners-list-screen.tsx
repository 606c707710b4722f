/*
 * Shows an outlet's partners in two lists: one to search and create from, and one that leads to
 * each partner's benefits. Both screens take the outlet from the gated scope, read partners
 * through a cloud query and leave loading, failure and empty states to LoadState. Row subtitles
 * need price book names, which useBookNames reads separately, so partners can be listed without
 * the right to read books. Pressing a row opens the partner on the same side, till or Control
 * Centre.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import {
  type BookNames,
  bookNamesOf,
  filterPartnersByName,
  partnerBookSummary,
  partnerStatus,
  partnerSubtitle,
  sortPartnersForList,
} from '#services/partners/partner-text.ts';
import type { Partner } from '#services/partners/partners-api.ts';
import { partnersQuery, priceBooksQuery } from '#services/partners/queries.ts';
import { AvatarListRow, Button, EmptyState, LoadState, Obstacle, SearchField, VirtualList } from '#ui/index.ts';
import { openPartner, PartnersPage, partnersHome, useGatedScope } from './partners-frame.tsx';

/** Empty without the right or after a failed read: a book is then just "Price book". */
export function useBookNames(): BookNames {
  const { storeId, canReadBooks } = useGatedScope();
  // Without the right, null is passed in place of the query's arguments, so no outlet is named for
  // a read the user may not make. The hook itself still runs on each render, as React's rules
  // require.
  return bookNamesOf(useCloudQuery(priceBooksQuery, canReadBooks ? { storeId } : null).data);
}

/**
 * Sorts the rows itself, so callers may pass partners in any order. It must stand under the gate,
 * because the book names come from the gated scope.
 */
export function PartnerRows({ label, partners }: { label: string; partners: Partner[] }) {
  const bookNames = useBookNames();
  return (
    <VirtualList
      surface
      label={label}
      rows={sortPartnersForList(partners)}
      renderRow={(partner) => (
        <AvatarListRow
          variant="inset"
          showChevron
          title={partner.name}
          avatarSeed={partner.id}
          subtitle={partnerSubtitle(partner, bookNames)}
          trailingLabel={partnerStatus(partner).label}
          trailingTone={partnerStatus(partner).tone}
          onPress={() => openPartner(partner.id)}
        />
      )}
    />
  );
}

export const NoPartners = ({ reason }: { reason: string }) => (
  <Obstacle icon="ribbon-outline" title="No partners yet" reason={reason} />
);

export function PartnersListScreen() {
  const { storeId, canCreate } = useGatedScope();
  const [search, setSearch] = useState('');
  // This list asks for the 'root' level only, so the search below covers just the partners which
  // that query returns.
  const partners = useCloudQuery(partnersQuery, { storeId, parentId: 'root' });
  // Filtering happens on the rows already read, so typing sends no new query. While data is
  // missing the list is empty.
  const found = filterPartnersByName(partners.data ?? [], search);
  // Emptiness is judged on the unfiltered data: with 3 partners and no match the search is blamed,
  // and with 0 partners the text explains what a partner is for.
  const nothing = partners.data?.length
    ? 'No partners match your search.'
    : "No partners yet. A customer who belongs to a partner gets that partner's price book at the till.";
  return (
    <PartnersPage
      onRefresh={partners.reload}
      actions={
        canCreate && (
          <Button
            size="chrome"
            icon="add"
            title="New partner"
            needsNetwork
            onPress={() => router.push(`${partnersHome()}/create`)}
          />
        )
      }
    >
      <SearchField placeholder="Search partners" value={search} onChange={setSearch} />
      <LoadState
        of={partners}
        failureTitle="Could not load partners"
        isEmpty={() => found.length === 0}
        empty={<EmptyState icon="ribbon-outline" title={nothing} />}
      >
        {() => <PartnerRows label="Partners" partners={found} />}
      </LoadState>
    </PartnersPage>
  );
}

export function BenefitsScreen() {
  // No parentId is given here, so partners with a parent are left out below by their
  // parent_partner_id.
  const partners = useCloudQuery(partnersQuery, { storeId: useGatedScope().storeId });
  const bookNames = useBookNames();
  return (
    <PartnersPage
      subtitle="Open a partner to manage its price book, coupons, vouchers, and promos in one place. The same records also appear on each coupon or promo screen."
      onRefresh={partners.reload}
    >
      <LoadState of={partners} empty={<NoPartners reason="Create a partner first, then add benefits." />}>
        {(all) => (
          <VirtualList
            surface
            label="Partners"
            rows={all.filter((partner) => !partner.parent_partner_id)}
            renderRow={(partner) => (
              <AvatarListRow
                variant="inset"
                showChevron
                title={partner.name}
                avatarSeed={partner.id}
                subtitle={partnerBookSummary(partner, bookNames)}
                onPress={() => openPartner(partner.id, 'benefits')}
              />
            )}
          />
        )}
      </LoadState>
    </PartnersPage>
  );
}
