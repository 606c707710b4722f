/*
 * Shows one partner under three tabs: its terms, its members and its benefits. The partner is read
 * once at the top and handed down to the open tab, whose writes refresh the queries instead of
 * changing the object. The terms tab also holds the switch for the current outlet, deletion, and
 * the list of sub-partners for a partner that has no parent.
 */
import { useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { dotted } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import {
  formatPartnerMoney,
  PARTNER_KIND_LABELS,
  partnerBookSummary,
  partnerStatus,
} from '#services/partners/partner-text.ts';
import { deletePartner, type Partner, setPartnerActiveAtOutlet } from '#services/partners/partners-api.ts';
import { partnerQuery, partnersQuery } from '#services/partners/queries.ts';
import {
  Button,
  Card,
  confirm,
  KeyValueList,
  LinkButton,
  LoadState,
  Row,
  Section,
  Switch,
  Tabs,
  Text,
  useAction,
  WORDS_TO_COME,
} from '#ui/index.ts';
import { PartnerBenefitsPanel } from './benefits-panel.tsx';
import { PartnerMembersPanel } from './members-panel.tsx';
import { failureDialog, openPartner, PartnersPage, partnersHome, useGatedScope } from './partners-frame.tsx';
import { PartnerRows, useBookNames } from './partners-list-screen.tsx';

/**
 * The key remounts the page when the partner or the tab in the route changes. Without it the tab
 * state, which reads its initial value just once, would stay as it was for the previous route.
 * Benefits is the one tab a route can open directly: 'members' in the route still starts on the
 * terms.
 */
export function PartnerDetailScreen() {
  const { id = '', tab } = useRouteParams();
  return <PartnerDetail key={`${id}:${tab}`} id={id} firstTab={tab === 'benefits' ? tab : 'terms'} />;
}

/**
 * Panels of closed tabs are unmounted, so a search begun under Members is gone after a visit to
 * another tab.
 */
function PartnerDetail({ id, firstTab }: { id: string; firstTab: string }) {
  const { storeId, canUpdate } = useGatedScope();
  const [tab, setTab] = useState(firstTab);
  const read = useCloudQuery(partnerQuery, { storeId, partnerId: id });
  // The page header lies outside LoadState, so it needs its own look at the data and has to cope
  // with undefined while loading.
  const { data } = read;
  const edit = () => router.push({ pathname: `${partnersHome()}/[id]/edit`, params: { id } });
  return (
    <PartnersPage
      title={data?.name}
      subtitle={data ? dotted(PARTNER_KIND_LABELS[data.kind ?? ''], partnerStatus(data).label) : WORDS_TO_COME}
      keepSubtitle
      onRefresh={read.reload}
      actions={
        data && canUpdate && <Button size="chrome" variant="secondary" title="Edit" needsNetwork onPress={edit} />
      }
    >
      <LoadState of={read}>
        {(partner) => (
          <>
            <Tabs
              label="Partner"
              value={tab}
              onChange={setTab}
              options={[
                { id: 'terms', label: 'Terms' },
                { id: 'members', label: 'Members', count: partner.member_count },
                { id: 'benefits', label: 'Benefits' },
              ]}
            />
            {tab === 'terms' && <PartnerTerms partner={partner} />}
            {tab === 'members' && <PartnerMembersPanel partner={partner} />}
            {tab === 'benefits' && <PartnerBenefitsPanel partner={partner} />}
          </>
        )}
      </LoadState>
    </PartnersPage>
  );
}

function PartnerTerms({ partner }: { partner: Partner }) {
  const { isOnline } = useNetworkStatus();
  const { storeId, outletName, currency, canUpdate, canDelete } = useGatedScope();
  const { id, name, parent_partner_id: parentId, minimum_order_cents: minimum } = partner;
  // Stands in for a minimum order of 0 and for missing notices. A sub-partner of 'North' shows 'As
  // North', a partner without a parent shows 'None'.
  const unset = parentId ? `As ${partner.parent_name}` : 'None';

  // Sends the opposite of the loaded value. The switch is drawn from the loaded partner and not
  // from local state, so it moves when the refreshed query answers, and after a failure it still
  // shows the stored value.
  const switchHere = useCloudWrite(() => setPartnerActiveAtOutlet(storeId, id, !partner.active_at_outlet), {
    refreshes: [partnerQuery, partnersQuery],
    onError: failureDialog('Partner', 'Could not change this partner.'),
  });

  // Deletion is an action with its own try block because it has to leave the page after a success,
  // and a failed request must keep the user here.
  const remove = useAction(async () => {
    const question = `${name} and its invitation links will be removed.`;
    if (!(await confirm('Delete partner?', question, { cancelText: 'Keep', confirmText: 'Delete', destructive: true })))
      return;
    try {
      await deletePartner(storeId, id, partner);
      // Replacing the route, not pushing, keeps the deleted partner's page out of the way back.
      // The refresh covers the lists alone, since this partner can no longer be read, and it is
      // not awaited because the page is being left.
      router.replace(partnersHome());
      void refreshQueries(partnersQuery);
    } catch (error) {
      // failureDialog returns a handler, which is called at once here; the write above passes the
      // same kind of handler as onError.
      failureDialog('Delete partner', 'Could not delete this partner.')(error);
    }
  });

  return (
    <>
      <Card>
        <KeyValueList
          items={[
            parentId !== null && {
              label: 'Part of',
              value: <LinkButton onPress={() => openPartner(parentId)}>{partner.parent_name}</LinkButton>,
            },
            { label: 'Price book', value: partnerBookSummary(partner, useBookNames()) },
            { label: 'Minimum order', value: minimum > 0 ? formatPartnerMoney(minimum, currency) : unset },
            { label: 'Notices', value: partner.notices ?? unset },
            partner.notes !== null && { label: 'Notes', value: partner.notes },
          ]}
        />
      </Card>
      <Card>
        <Switch
          label={`Served at ${outletName}`}
          hint="Switched off, its members pay public prices at this outlet."
          checked={partner.active_at_outlet}
          disabled={!canUpdate || !isOnline || switchHere.busy}
          onChange={() => switchHere.run()}
        />
      </Card>
      {canDelete && (
        <Row>
          <Button variant="ghost" icon="trash-outline" title="Delete partner" needsNetwork onPress={remove.run} />
        </Row>
      )}
      {!parentId && <SubPartners parentId={id} />}
    </>
  );
}

/**
 * Rendered just for partners without a parent, so the page offers no third level. The id in the
 * route for a new sub-partner is the parent's.
 */
function SubPartners({ parentId }: { parentId: string }) {
  const { storeId, canCreate } = useGatedScope();
  const add = () => router.push({ pathname: `${partnersHome()}/[id]/sub-partner/create`, params: { id: parentId } });
  return (
    <Section
      title="Sub-partners"
      action={
        canCreate && (
          <Button size="sm" variant="secondary" icon="add" title="New sub-partner" needsNetwork onPress={add} />
        )
      }
    >
      <LoadState
        of={useCloudQuery(partnersQuery, { storeId, parentId })}
        empty={<Text tone="muted">None yet. A branch or a department can have terms of its own.</Text>}
      >
        {(partners) => <PartnerRows label="Sub-partners" partners={partners} />}
      </LoadState>
    </Section>
  );
}
