/*
 * Lists the customers who owe a store, within the scope given by the viewer's role, and totals
 * them in the subtitle. The rows come from a local query and are narrowed by the search. The host
 * decides what choosing a customer does: it receives the id through a callback, and may pass
 * `detail` to have that customer drawn beside the list.
 */
import { type ReactNode, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import { counted } from '#lib/quantity.ts';
import {
  type CustomerOutstandingRow,
  customerDueListScopeForMembership,
  filterCustomerOutstandingRows,
  listCustomerOutstandingRows,
  summarizeCustomerOutstandingRows,
} from '#services/customers/collecting/debtors.ts';
import {
  Avatar,
  DetailPane,
  EmptyState,
  ListPane,
  ListRow,
  LoadState,
  MasterDetailShell,
  moneyFigure,
  PATTERN_B_SPLIT_MIN,
  Page,
  SearchField,
  VirtualList,
  WORDS_TO_COME,
} from '#ui/index.ts';

const NOBODY = 'No customers with outstanding Due in your scope.';

interface OutletDebtorsScreenProps {
  storeId: string;
  currencyCode: string;
  viewerUserId: string | null | undefined;
  role: string | null;
  onDismiss?(): void;
  onSelectCustomer(customerId: string): void;
  /** For a host that shows the chosen customer beside the list, or over it on a phone. */
  detail?: {
    customerId: string | undefined;
    render(customer: CustomerOutstandingRow): ReactNode;
    onClose(): void;
  };
}

export function OutletDebtorsScreen(props: OutletDebtorsScreenProps) {
  const { storeId, currencyCode, viewerUserId, role, detail } = props;
  const scope = customerDueListScopeForMembership({ viewerUserId, role });
  // The viewer's id is the dependency rather than the scope object, so a new object with the same
  // viewer does not count as a change.
  const debtors = useLocalQuery(
    (db) => listCustomerOutstandingRows(storeId, scope, db),
    [storeId, scope?.viewerUserId],
  );
  const [search, setSearch] = useState('');
  // While the query loads, the rows count as empty; the subtitle and LoadState look at `debtors`
  // itself, so loading is not mistaken for nobody owing.
  const rows = filterCustomerOutstandingRows(debtors.data ?? [], search);
  // Summed after the search, so the subtitle speaks of the rows in view and not of the whole
  // store.
  const { count, dueCents } = summarizeCustomerOutstandingRows(rows);
  // Searched in the unfiltered rows, so typing a search that hides the chosen customer does not
  // close their details. Without `detail` the id is undefined and nobody is chosen.
  const chosen = debtors.data?.find((row) => row.customerId === detail?.customerId);

  // Each row gets a copy of customerId as `id`, which renderRow uses for the avatar, the highlight
  // and the callback.
  const list = (
    <ListPane>
      <LoadState of={debtors} empty={NOBODY}>
        {() => (
          <VirtualList
            label="Customers who owe"
            rows={rows.map((row) => ({ ...row, id: row.customerId }))}
            empty={NOBODY}
            renderRow={({ id, name, phone, dueCents }) => (
              <ListRow
                {...moneyFigure(dueCents, currencyCode)}
                leading={<Avatar name={name} seed={id} size={36} />}
                title={name}
                subtitle={phoneText(phone)}
                showChevron
                selected={id === chosen?.customerId}
                onPress={() => props.onSelectCustomer(id)}
              />
            )}
          />
        )}
      </LoadState>
    </ListPane>
  );

  // Without `detail` the shell has no selection and is told to collapse, but a press on a row
  // still reaches onSelectCustomer.
  return (
    <Page
      scrollable={false}
      title="What everyone owes"
      subtitle={
        debtors.data
          ? `${counted(count, 'customer')} ${count === 1 ? 'owes' : 'owe'} ${formatCurrency(dueCents, currencyCode)}`
          : WORDS_TO_COME
      }
      keepSubtitle
      onBack={props.onDismiss}
      toolbar={<SearchField placeholder="Search name or phone" value={search} onChange={setSearch} />}
    >
      <MasterDetailShell
        splitMinWidth={PATTERN_B_SPLIT_MIN}
        master={list}
        collapseWhenEmpty={!detail}
        hasSelection={Boolean(chosen)}
        detail={<DetailPane>{chosen && detail?.render(chosen)}</DetailPane>}
        onClose={detail?.onClose}
        coverTitle="What everyone owes"
        emptyDetail={<EmptyState icon="wallet-outline" title="Select a customer to see what they owe." />}
      />
    </Page>
  );
}
