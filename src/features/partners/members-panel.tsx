/*
 * Shows the members of one partner and lets permitted users add and remove them. The members come
 * from the cloud, whereas the customers who can be added come from a search of the device's own
 * database, and the two are compared to decide between a badge and an Add button. Adding and
 * removing refresh the same set of queries, so lists and counts change together. An add that fails
 * because the customer belongs to another partner becomes a question, and a yes repeats the
 * request as a move.
 */
import { useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { phoneText } from '#lib/phone.ts';
import { dotted } from '#lib/values.ts';
import {
  MEMBER_SEARCH_MIN_LENGTH,
  type MerchantProfileMatch,
  searchMerchantProfilesForPartner,
} from '#services/partners/member-search.ts';
import { moveConfirmCopy, outcomeForFailedMemberAdd } from '#services/partners/partner-text.ts';
import {
  addPartnerMember,
  type Partner,
  type PartnerMember,
  removePartnerMember,
} from '#services/partners/partners-api.ts';
import { partnerMembersQuery, partnerQuery, partnersQuery } from '#services/partners/queries.ts';
import {
  AvatarListRow,
  Button,
  confirm,
  FilterChip,
  LoadState,
  SearchField,
  Section,
  StatusBadge,
  showInfo,
  showSuccessToast,
  Text,
  useAction,
  VirtualList,
} from '#ui/index.ts';
import { failureDialog, useGatedScope } from './partners-frame.tsx';

/** The counts on the partners follow a change of membership. */
const MEMBERSHIP = [partnerMembersQuery, partnerQuery, partnersQuery];

/**
 * The outlet filter is an argument of the query, so switching it asks for another list and does
 * not hide rows here. Until the members have loaded, the search panel receives an empty array.
 */
export function PartnerMembersPanel({ partner }: { partner: Partner }) {
  const { storeId, canUpdate } = useGatedScope();
  const [thisOutletOnly, setThisOutletOnly] = useState(false);
  const members = useCloudQuery(partnerMembersQuery, { storeId, partnerId: partner.id, thisOutletOnly });
  return (
    <>
      {canUpdate && <AddMember partner={partner} members={members.data ?? []} />}
      <Section
        title="Members"
        action={
          <FilterChip
            label="This outlet only"
            selected={thisOutletOnly}
            onPress={() => setThisOutletOnly(!thisOutletOnly)}
          />
        }
      >
        <LoadState of={members} empty={thisOutletOnly ? 'No members at this outlet.' : 'No members yet.'}>
          {(rows) => (
            <VirtualList
              surface
              label="Members"
              rows={rows}
              renderRow={(member) => <MemberRow partner={partner} member={member} />}
            />
          )}
        </LoadState>
      </Section>
    </>
  );
}

/**
 * Each row has its own write, so the loading state appears on the pressed row alone. A member
 * without a name is called 'Customer' in the title, the question and the button's spoken label
 * alike.
 */
function MemberRow({ partner, member }: { partner: Partner; member: PartnerMember }) {
  const { storeId, canUpdate } = useGatedScope();
  const name = member.name ?? 'Customer';
  // What is sent is the membership's id; customer_id serves in this row just to seed the avatar.
  const remove = useCloudWrite(() => removePartnerMember(storeId, partner.id, member.id), {
    refreshes: MEMBERSHIP,
    onError: failureDialog('Membership', 'Could not remove this member.'),
  });
  async function ask() {
    const question = `${name} will leave ${partner.name} and pay public prices.`;
    if (await confirm('Remove member?', question, { confirmText: 'Remove', destructive: true })) await remove.run();
  }
  return (
    <AvatarListRow
      variant="inset"
      title={name}
      avatarSeed={member.customer_id}
      subtitle={dotted(phoneText(member.phone), member.store_name)}
      trailing={
        canUpdate && (
          <Button
            size="sm"
            variant="ghost"
            title="Remove"
            needsNetwork
            aria-label={`Remove ${name}`}
            loading={remove.busy}
            onPress={ask}
          />
        )
      }
    />
  );
}

function AddMember({ partner, members }: { partner: Partner; members: PartnerMember[] }) {
  const { storeId, outletName } = useGatedScope();
  const [search, setSearch] = useState('');
  // The search runs again whenever the store or the text changes. The minimum length is tested
  // further down, on the trimmed text, and decides whether the results are shown; the hook itself
  // must be called on every render.
  const found = useLocalQuery((db) => searchMerchantProfilesForPartner(storeId, search, db), [storeId, search]);

  // The first call has move set to false. If it fails with a conflict, the user is asked whether
  // to take the customer away from the current partner, and a yes calls this function again with
  // true. Other errors end in a dialog. The repeat has the same error handling as the first try.
  async function send(match: MerchantProfileMatch, move: boolean): Promise<void> {
    try {
      await addPartnerMember(storeId, partner.id, match.local_customer_id, { move, profileId: match.profile_id });
      showSuccessToast(`${match.display_name} added`);
      // Emptying the field comes before the refresh, so the user can type the next name without
      // waiting for the counts.
      setSearch('');
      await refreshQueries(...MEMBERSHIP);
    } catch (error) {
      const outcome = outcomeForFailedMemberAdd(error, 'Could not add this member.');
      if (outcome.kind === 'error') return showInfo('Membership', outcome.message);
      const copy = moveConfirmCopy(match.display_name, outcome.conflict.currentPartnerName, partner.name);
      // Awaiting the repeat keeps the outer action running until the move has ended. Without the
      // await, the Add buttons could become usable while it is still under way.
      if (await confirm(copy.title, copy.message, { confirmText: copy.confirmLabel })) await send(match, true);
    }
  }
  // One action is shared by all the matches, so while one customer is being added the other Add
  // buttons are disabled too.
  const add = useAction(send);

  // A member with a profile is compared by profile alone, and customer ids count only for members
  // without one. For example, a member with profile 'p1' and customer 'c1' does not match a found
  // customer with id 'c1' and profile 'p2'.
  const isMember = ({ id, profile_id }: MerchantProfileMatch) =>
    members.some((member) => (member.profile_id ? member.profile_id === profile_id : member.customer_id === id));

  const renderMatch = (match: MerchantProfileMatch) => (
    <AvatarListRow
      variant="inset"
      title={match.display_name}
      avatarSeed={match.id}
      subtitle={phoneText(match.phone)}
      trailing={
        isMember(match) ? (
          <StatusBadge label="Member" />
        ) : (
          <Button
            size="sm"
            variant="secondary"
            title="Add"
            aria-label={`Add ${match.display_name}`}
            needsNetwork
            disabled={add.busy}
            onPress={() => add.run(match, false)}
          />
        )
      }
    />
  );

  return (
    <>
      <SearchField placeholder="Add a customer by name or phone" value={search} onChange={setSearch} />
      {search.trim().length >= MEMBER_SEARCH_MIN_LENGTH && (
        <LoadState of={found} empty={<Text tone="muted">No customer of {outletName} on this device matches.</Text>}>
          {(matches) => <VirtualList surface label="Customers found" rows={matches} renderRow={renderMatch} />}
        </LoadState>
      )}
    </>
  );
}
