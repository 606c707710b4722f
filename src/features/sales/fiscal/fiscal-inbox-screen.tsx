/*
 * Draws the merchant's view of fiscal documents: those that need a person, those still on their
 * way, and the tax totals beside them. The outlet chips set one chosen id, from which the scope is
 * derived; the scope decides which stores the inbox query asks for, whether cards carry an outlet
 * name, and which set-up rows are listed. One query answer feeds both event lists and the tax
 * card. While that answer holds documents in flight, a timer has the query read again, and it
 * stops once none are left.
 */
import { useEffect, useState } from 'react';
import { MerchantOutletPickerChips, MerchantPage } from '#features/merchant/kit/index.ts';
import { useMerchantOutletPicker } from '#features/merchant/use-outlet-picker.ts';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatCurrency } from '#lib/money.ts';
import { router } from '#platform/navigation.ts';
import {
  FISCAL_INBOX_BOOKS_DISCLAIMER,
  FISCAL_INBOX_SIMULATOR_BANNER,
  type FiscalInboxEvent,
  type FiscalTaxPicture,
  fiscalModeLabel,
  fiscalOutletSetupHref,
  isSimulatorInbox,
} from '#services/sales/fiscal/inbox.ts';
import { fiscalInboxQuery } from '#services/sales/fiscal/queries.ts';
import {
  Banner,
  Button,
  Card,
  EmptyState,
  Grid,
  KeyValueList,
  ListRow,
  LoadState,
  Section,
  Stack,
  Text,
  WORDS_TO_COME,
} from '#ui/index.ts';
import { InboxEventCard } from './inbox-event-card.tsx';

/**
 * Its id is a marker that should match no outlet: the lookup in the screen then finds nothing, and
 * finding nothing means the whole list.
 */
const ALL_OUTLETS = { id: 'all', name: 'All outlets' };

/**
 * Both the first page and the step by which the list grows.
 */
const CARDS_AT_ONCE = 25;

/** Documents on their way are looked at again this often. */
const FOLLOW_MS = 15_000;

/**
 * Kept outside the component so that the timer and the page's own refresh share one function that
 * does not change between renders.
 */
const refresh = () => refreshQueries(fiscalInboxQuery);

function TaxCard({ picture }: { picture: FiscalTaxPicture }) {
  // The picture's amounts are read as cents without a currency, so the till's currency is applied
  // to every line.
  const currency = useTillCurrency();
  // Returns a plain item, so that a caller can spread it and add emphasis or a tone, as the net
  // and unstamped lines do.
  const line = (label: string, cents: number) => ({ label, value: formatCurrency(cents, currency) });
  return (
    <Card>
      <KeyValueList
        items={[
          line('Collected', picture.collected_cents),
          line('Less refunds', picture.refunds_cents),
          line('Less credit notes', picture.credit_notes_cents),
          { ...line('Net collected', picture.net_collected_cents), strong: true },
          line('Stamped', picture.stamped_cents),
          {
            ...line('Not stamped', picture.unstamped_cents),
            tone: picture.unstamped_cents > 0 ? 'warning' : undefined,
          },
        ]}
      />
      <Text variant="sm" tone="muted">
        {FISCAL_INBOX_BOOKS_DISCLAIMER}
      </Text>
    </Card>
  );
}

interface EventListProps {
  events: FiscalInboxEvent[];
  needsYou: boolean;
  /**
   * Gives undefined when only one outlet is in scope, since a name on each card would then tell
   * nothing.
   */
  nameOf(storeId: string): string | undefined;
}

function EventList({ events, needsYou, nameOf }: EventListProps) {
  // Must stand above the early return, because hooks have to run on every render. With 60 events
  // the list shows 25, then 50, then all 60, and the button goes once the limit reaches 75.
  const [limit, setLimit] = useState(CARDS_AT_ONCE);
  if (events.length === 0) return null;
  return (
    <Section title={`${needsYou ? 'Needs you' : 'In flight'} (${events.length})`}>
      <Stack gap="sm">
        {events.slice(0, limit).map((event) => (
          <InboxEventCard key={event.id} event={event} needsYou={needsYou} outletName={nameOf(event.store_id)} />
        ))}
        {events.length > limit && (
          <Button variant="secondary" title="Show more" onPress={() => setLimit(limit + CARDS_AT_ONCE)} />
        )}
      </Stack>
    </Section>
  );
}

export function FiscalInboxScreen({ onBack }: { onBack?(): void }) {
  const toReports = useSafeBackHandler('/merchant/reports');
  const { outlets, loading } = useMerchantOutletPicker();
  const [chosenId, setChosenId] = useState(ALL_OUTLETS.id);
  // Undefined for the "all" chip, and also when the chosen outlet is no longer in the list; both
  // cases fall back to every outlet, and the chips show "All outlets" as selected.
  const chosen = outlets.find(({ id }) => id === chosenId);
  const scope = chosen ? [chosen] : outlets;
  // Null stands in while the outlets load, so that the inbox is not asked about an empty list of
  // stores.
  const inbox = useCloudQuery(fiscalInboxQuery, loading ? null : { storeIds: scope.map(({ id }) => id) });
  const nameOf = (storeId: string) => (scope.length > 1 ? scope.find(({ id }) => id === storeId)?.name : undefined);

  // Reduced to a yes or no so that the effect below depends on that alone: going from 3 documents
  // in flight to 2 leaves the timer running, and going to 0 clears it.
  const isFollowing = Boolean(inbox.data?.in_flight.length);
  useEffect(() => {
    if (!isFollowing) return;
    const follow = setInterval(refresh, FOLLOW_MS);
    // Clears the timer on leaving the screen too; without this each visit would leave another one
    // running.
    return () => clearInterval(follow);
  }, [isFollowing]);

  return (
    <MerchantPage
      subtitle={inbox.data ? fiscalModeLabel(inbox.data.mode) : WORDS_TO_COME}
      keepSubtitle
      onBack={onBack ?? toReports}
      onRefresh={refresh}
    >
      {outlets.length > 1 && (
        <MerchantOutletPickerChips
          scrolls
          outlets={[ALL_OUTLETS, ...outlets]}
          selectedId={chosen?.id ?? ALL_OUTLETS.id}
          onSelect={setChosenId}
        />
      )}
      <LoadState of={inbox}>
        {(data) => (
          <>
            {isSimulatorInbox(data) && <Banner tone="warning">{FISCAL_INBOX_SIMULATOR_BANNER}</Banner>}
            {data.refusedStoreIds.length > 0 && (
              <Banner>{`Left out, since you may not see it there: ${data.refusedStoreIds.map(nameOf).join(', ')}`}</Banner>
            )}
            <Grid min={340} gap="lg" align="start">
              <Stack gap="lg">
                {data.needs_you.length === 0 && (
                  <EmptyState
                    icon={data.enabled ? 'checkmark-circle-outline' : 'receipt-outline'}
                    title={data.enabled ? 'Nothing needs you' : 'EVAT is off'}
                    description={
                      data.enabled
                        ? 'A stamp that fails or takes too long shows up here.'
                        : 'Sales are not stamped until it is set up.'
                    }
                  />
                )}
                <EventList needsYou events={data.needs_you} nameOf={nameOf} />
                <EventList needsYou={false} events={data.in_flight} nameOf={nameOf} />
              </Stack>
              <Section title="Tax picture">
                <Stack gap="sm">
                  <TaxCard picture={data.tax_picture} />
                  {scope.map(({ id, name }) => (
                    <ListRow
                      key={id}
                      variant="card"
                      title="EVAT set-up"
                      subtitle={name}
                      showChevron
                      onPress={() => router.push(fiscalOutletSetupHref(id))}
                    />
                  ))}
                </Stack>
              </Section>
            </Grid>
          </>
        )}
      </LoadState>
    </MerchantPage>
  );
}
