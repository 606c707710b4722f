// Who owes the rep money, and who buys most from them.

import { useState } from 'react';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { RETURNS_STAY_IN } from '#lib/trade/field/figure-notes.ts';
import { dotted } from '#lib/values.ts';
import {
  FIELD_HOME_PRESETS,
  type FieldHomePreset,
  outstandingEmptyLine,
  outstandingSectionEyebrow,
  topAccountsEmptyLine,
  topAccountsSectionEyebrow,
} from '#services/field/home/copy.ts';
import { filterFieldRepOutstandingTicketsByPreset } from '#services/field/home/outstanding.ts';
import { filterFieldHomeTopAccounts } from '#services/field/home/sales-reads.ts';
import type { FieldHomeSnapshot } from '#services/field/home/snapshot.ts';
import {
  Avatar,
  Banner,
  Button,
  Card,
  IntervalSelect,
  intervalSelectOptions,
  ListRow,
  moneyFigure,
  SearchField,
  Section,
  Segmented,
  Skeleton,
  Text,
} from '#ui/index.ts';
import { FieldHomeOutstandingPanel } from './outstanding-panel.tsx';
import type { useFieldRepOutstanding } from './use-rep-customers.ts';

/**
 * `as const` keeps the ids as literals, so the id a segment hands back fits the type of
 * `dueFilter`.
 */
const DUE_FILTERS = [
  { id: 'all', label: 'All' },
  { id: 'today', label: 'Today' },
] as const;

/**
 * The parent owns the preset and both reads, so that it can load and refresh them; the search text
 * and the due filter live in this component and are lost when it unmounts.
 */
interface CustomerSectionsProps {
  storeId: string;
  home: FieldHomeSnapshot;
  /** The top accounts of `preset` are on their way. */
  loading: boolean;
  preset: FieldHomePreset;
  /**
   * A new preset makes the parent read the snapshot again, and `loading` is true meanwhile.
   */
  onPreset(preset: FieldHomePreset): void;
  /**
   * Typed from the hook itself, so a change in what the hook returns shows up here at compile
   * time.
   */
  dues: ReturnType<typeof useFieldRepOutstanding>;
  currency: string;
  onOpenCustomer(customerId: string): void;
  onOpenDebtors(): void;
}

export function CustomerSections(props: CustomerSectionsProps) {
  const { home, preset, dues, currency, onOpenCustomer } = props;
  const timezone = useStoreTimezone(props.storeId);
  // One text serves both sections: the debts panel receives it as `searchQuery`, and the top
  // accounts are narrowed by it below.
  const [search, setSearch] = useState('');
  const [dueFilter, setDueFilter] = useState<'all' | 'today'>('all');

  // Today's are those on today's round, and those who began to owe today.
  const ofToday = [
    ...home.route.stops,
    ...filterFieldRepOutstandingTicketsByPreset(dues.datedTickets, 'today', timezone),
  ];
  // Matches by customer, not by ticket, so a shop on the round keeps its older debts in view too.
  // With tickets of A, B and C, where A is on the route and B has a ticket dated today, "today"
  // leaves A and B, and "all" leaves the three. A customer who stands in `ofToday` twice does no
  // harm, since one match is enough.
  const tickets = dues.tickets.filter(
    (ticket) => dueFilter === 'all' || ofToday.some(({ customerId }) => customerId === ticket.customerId),
  );
  const accounts = filterFieldHomeTopAccounts(home.topAccountsByPreset[preset], search);

  // After a failed read, tickets already held stay under the banner; with none held the panel is
  // left out, or its empty line would say that nobody owes. The button to all debts tests the
  // unfiltered tickets, so it remains when "Today" matches nothing. In the second section the
  // skeleton shows just while there are no rows, so a list already in view does not vanish during
  // a reload. An empty list then tells a search without matches from a period without sales, and a
  // search of blanks alone counts as no search.
  return (
    <>
      <Section
        title={outstandingSectionEyebrow(dueFilter)}
        action={
          <Segmented label="Balances due" options={DUE_FILTERS} value={dueFilter} onChange={(id) => setDueFilter(id)} />
        }
      >
        <SearchField value={search} onChange={setSearch} placeholder="Search your customers" />
        {dues.error && (
          <Banner
            tone="danger"
            action={<Button size="sm" variant="secondary" title="Try again" onPress={dues.reload} />}
          >
            The balances could not be read.
          </Banner>
        )}
        {(!dues.error || dues.tickets.length > 0) && (
          <FieldHomeOutstandingPanel
            tickets={tickets}
            timezone={timezone}
            onOpenCustomer={onOpenCustomer}
            loading={dues.loading}
            currencyCode={currency}
            searchQuery={search}
            emptyLine={outstandingEmptyLine(dueFilter)}
          />
        )}
        {dues.tickets.length > 0 && <Button variant="ghost" title="What everyone owes" onPress={props.onOpenDebtors} />}
      </Section>
      <Section
        title={topAccountsSectionEyebrow(preset)}
        hint={RETURNS_STAY_IN}
        action={
          <IntervalSelect
            selectedId={preset}
            options={intervalSelectOptions(FIELD_HOME_PRESETS)}
            onSelect={props.onPreset}
          />
        }
      >
        {props.loading && accounts.length === 0 ? (
          <Skeleton height={200} />
        ) : accounts.length === 0 ? (
          <Text as="p" tone="muted">
            {search.trim() ? 'No matching accounts.' : topAccountsEmptyLine(preset)}
          </Text>
        ) : (
          <Card padded={false}>
            {accounts.map(({ customerId, name, placeHint, note, salesCents, status }) => (
              <ListRow
                key={customerId}
                leading={<Avatar name={name} seed={customerId} />}
                title={name}
                subtitle={dotted(note, placeHint)}
                {...moneyFigure(salesCents, currency)}
                note={status === 'delivering' ? 'Delivering' : 'Reorder'}
                noteTone={status === 'delivering' ? 'primary' : undefined}
                onPress={() => onOpenCustomer(customerId)}
              />
            ))}
          </Card>
        )}
      </Section>
    </>
  );
}
