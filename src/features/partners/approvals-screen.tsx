/*
 * Lets those who run an outlet approve or reject two kinds of requests: joining a partner, and
 * access to the marketplace storefront. The screen checks the member's role first and mounts the
 * lists, with their cloud queries, only after that. Both lists share one generic component, which
 * gets its data, texts and decision call from outside. A decision travels from a card's button
 * through settle to the service, and the card leaves the list once that call succeeds.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { phoneText } from '#lib/phone.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import {
  type AccessRequest,
  type Decision,
  decideAccessRequest,
  decidePartnerJoinRequest,
} from '#services/partners/invitations.ts';
import { partnerErrorMessage } from '#services/partners/partner-text.ts';
import { accessRequestsQuery, joinRequestsQuery } from '#services/partners/queries.ts';
import {
  Button,
  Card,
  EmptyState,
  type Loadable,
  LoadState,
  Placeholder,
  Row,
  Section,
  Stack,
  showErrorToast,
  showSuccessToast,
  Text,
  useAction,
} from '#ui/index.ts';
import { PartnersPage, useGatedScope } from './partners-frame.tsx';

/**
 * Refreshes both queries together, so that a pull on the page renews the two lists at once.
 */
const reload = () => refreshQueries(joinRequestsQuery, accessRequestsQuery);

export function ApprovalsScreen() {
  const { storeId } = useGatedScope();
  const { role, loading } = usePermission(storeId);

  // Loading is tested before the role, so that an owner does not see the refusal while the role is
  // still being fetched.
  function content() {
    if (loading) return <Placeholder of="cards" />;
    if (RUNS_OUTLET.includes(role)) return <Approvals storeId={storeId} />;
    return <EmptyState icon="lock-closed-outline" title="Only outlet owners and managers can approve requests." />;
  }

  return <PartnersPage onRefresh={reload}>{content()}</PartnersPage>;
}

/**
 * The queries are called in this component and not in the screen above, so they do not run for a
 * member who may not approve.
 */
function Approvals({ storeId }: { storeId: string }) {
  return (
    <>
      <Section
        title="Partner join requests"
        hint="People who used an invitation link that needs approval. Approving adds them to the partner."
      >
        <Requests
          of={useCloudQuery(joinRequestsQuery, { storeId })}
          empty="No pending join requests."
          lineOf={({ partner_name, invite_label }) =>
            `Wants to join ${partner_name ?? 'a partner'}${invite_label ? ` · ${invite_label}` : ''}`
          }
          decide={async (id, decision) => {
            // The toast comes only after the service has accepted the decision. A failure skips it
            // and is caught by settle, which shows the text from failureOf.
            await decidePartnerJoinRequest(storeId, id, decision);
            showSuccessToast(decision === 'approve' ? 'Added to the partner' : 'Request rejected');
          }}
          failureOf={(error) => partnerErrorMessage(error, 'Could not update request')}
        />
      </Section>
      <Section
        title="Marketplace access"
        hint="Shoppers who request access to a private or ask-for-access storefront appear here."
      >
        <Requests
          of={useCloudQuery(accessRequestsQuery, { storeId })}
          empty="No pending requests."
          decide={(id, decision) => decideAccessRequest(storeId, id, decision)}
          failureOf={(error) => `Could not update request: ${partnerErrorMessage(error, 'Action failed')}`}
        />
      </Section>
    </>
  );
}

/**
 * What differs between the two lists. `lineOf` is optional, and without it a card shows only the
 * name and phone. `decide` must reject on failure, as that is how settle knows to keep the
 * request.
 */
interface RequestsProps<Request> {
  of: Loadable<Request[]>;
  empty: string;
  lineOf?(request: Request): string;
  decide(id: string, decision: Decision): Promise<unknown>;
  failureOf(error: unknown): string;
}

function Requests<Request extends AccessRequest>({ of, empty, lineOf, decide, failureOf }: RequestsProps<Request>) {
  // Ids settled during this visit. They hide a card at once, without waiting for the query to
  // deliver a fresh list.
  const [decided, setDecided] = useState<string[]>([]);
  // With requests a, b and c loaded and b decided, a and c remain. Before the data has arrived
  // this is an empty list.
  const pending = of.data?.filter(({ id }) => !decided.includes(id)) ?? [];

  async function settle(id: string, decision: Decision) {
    try {
      await decide(id, decision);
      // The id is added only after success, so a failed request stays on the list and can be tried
      // again. The updater form matters because two cards may settle at nearly the same time, and
      // neither id may overwrite the other.
      setDecided((ids) => [...ids, id]);
    } catch (error) {
      showErrorToast(failureOf(error), { duration: 'long' });
    }
  }

  const nothing = (
    <Card>
      <Text tone="muted">{empty}</Text>
    </Card>
  );
  // Emptiness is judged by `pending` and not by the loaded data, so that deciding the last request
  // brings up the empty text even though the query still holds that request.
  return (
    <LoadState of={of} empty={nothing} isEmpty={() => pending.length === 0}>
      {() =>
        pending.map((request) => (
          <RequestCard key={request.id} request={request} line={lineOf?.(request)} settle={settle} />
        ))
      }
    </LoadState>
  );
}

/**
 * An empty name falls back to "Shopper", and a missing phone or line is dropped so that no blank
 * row appears.
 */
function RequestCard(props: {
  request: AccessRequest;
  line?: string;
  settle(id: string, decision: Decision): unknown;
}) {
  const { id, shopper_name, shopper_phone } = props.request;
  // Each card has its own action, so `busy` locks both buttons of this request against a second or
  // opposite decision while the other cards stay usable.
  const { run, busy } = useAction(props.settle);
  return (
    <Card>
      <Row wrap justify="space-between">
        <Stack gap={2}>
          <Text weight="bold">{shopper_name || 'Shopper'}</Text>
          {[phoneText(shopper_phone), props.line].filter(Boolean).map((text) => (
            <Text key={text} variant="sm" tone="muted">
              {text}
            </Text>
          ))}
        </Stack>
        <Row>
          <Button
            size="sm"
            variant="ghost"
            title="Reject"
            needsNetwork
            disabled={busy}
            onPress={() => run(id, 'reject')}
          />
          <Button
            size="sm"
            variant="secondary"
            title="Approve"
            needsNetwork
            disabled={busy}
            onPress={() => run(id, 'approve')}
          />
        </Row>
      </Row>
    </Card>
  );
}
