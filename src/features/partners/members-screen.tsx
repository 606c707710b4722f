/*
 * Lets the user pick a partner from a strip of chips and manage its members in the panel below.
 * The chips come from the same query that the panel refreshes after a change of membership, so
 * their counts follow.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { partnerMemberCountLabel, sortPartnersForList } from '#services/partners/partner-text.ts';
import { partnersQuery } from '#services/partners/queries.ts';
import { FilterChip, HorizontalCarouselScrollView, LoadState } from '#ui/index.ts';
import { PartnerMembersPanel } from './members-panel.tsx';
import { PartnersPage, useGatedScope } from './partners-frame.tsx';
import { NoPartners } from './partners-list-screen.tsx';

export function MembersScreen() {
  const read = useCloudQuery(partnersQuery, { storeId: useGatedScope().storeId });
  const [chosenId, setChosenId] = useState<string>();
  const partners = sortPartnersForList(read.data ?? []);
  // Before a choice, or when the chosen partner is no longer in the list, the first one in sorted
  // order is used; an empty list gives undefined and no panel. The panel is keyed by this
  // partner's id, so switching partners clears its search text and outlet filter.
  const selected = partners.find(({ id }) => id === chosenId) ?? partners[0];
  return (
    <PartnersPage subtitle="Pick a partner, then add or remove its people." keepSubtitle>
      <LoadState of={read} empty={<NoPartners reason="Create a partner first, then add its members." />}>
        {() => (
          <>
            <HorizontalCarouselScrollView>
              {partners.map(({ id, name, parent_partner_id, member_count }) => (
                <FilterChip
                  key={id}
                  label={`${parent_partner_id ? '↳ ' : ''}${name} (${partnerMemberCountLabel(member_count)})`}
                  selected={id === selected?.id}
                  onPress={() => setChosenId(id)}
                />
              ))}
            </HorizontalCarouselScrollView>
            {selected && <PartnerMembersPanel key={selected.id} partner={selected} />}
          </>
        )}
      </LoadState>
    </PartnersPage>
  );
}
