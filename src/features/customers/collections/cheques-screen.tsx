/*
 * Lists a store's cheques beside the details of the selected one, and starts the recording of a
 * new one. One local query supplies the rows. The chips and the search narrow them for the list
 * and for the first row offered to the shell, while the open count and the selected cheque come
 * from the full set. Recording takes two steps: the customer picker sets the payer's id, and that
 * id mounts the payment form until it is closed.
 */
import { useState } from 'react';
import { Chips } from '#features/shared/chips.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import {
  CHEQUE_FILTER_CHIPS,
  type ChequeFilter,
  type ChequeRow,
  chequeListStatusLabel,
  countOpenCheques,
  filterChequeRows,
  listStoreCheques,
} from '#services/customers/cheques/queue.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Avatar,
  DetailPane,
  EmptyState,
  ListPane,
  ListRow,
  LoadState,
  MasterDetailShell,
  moneyFigure,
  NoResults,
  PATTERN_B_SPLIT_MIN,
  Page,
  PageHeaderActions,
  SearchField,
  Stack,
  Text,
  VirtualList,
  WORDS_TO_COME,
} from '#ui/index.ts';
import { CustomerQuickSelect } from '../customer-quick-select.tsx';
import { useChequeBanks } from '../payments/use-cheque-banks.ts';
import { ChequeDetail } from './cheque-detail.tsx';
import { chequeQueueStatusTone, chequeQueueSubtitle } from './cheque-format.ts';
import { TakePayment } from './take-payment.tsx';

interface ChequesScreenProps {
  storeId: string;
  currencyCode: string;
  countryCode?: string | null;
}

function ChequeQueueRow(props: { cheque: ChequeRow; currencyCode: string; selected: boolean; onPress(): void }) {
  // What is left in `row` is `selected` and `onPress`, which go to ListRow unchanged.
  const { cheque, currencyCode, ...row } = props;
  // Worked out once, because the visible row and its accessibility label must say the same. The
  // label joins name, subtitle, amount and status with '. ', so a screen reader gets them as
  // separate phrases.
  const [subtitle, status] = [chequeQueueSubtitle(cheque), chequeListStatusLabel(cheque.status)];
  return (
    <ListRow
      {...row}
      {...moneyFigure(cheque.amountCents, currencyCode)}
      leading={<Avatar name={cheque.customerName} seed={cheque.customerId} size={36} />}
      title={cheque.customerName}
      subtitle={subtitle}
      note={status}
      noteTone={chequeQueueStatusTone(cheque.status)}
      showChevron
      accessibilityLabel={[
        cheque.customerName,
        subtitle,
        formatCurrency(cheque.amountCents, currencyCode),
        status,
      ].join('. ')}
    />
  );
}

export function ChequesScreen({ storeId, currencyCode, countryCode }: ChequesScreenProps) {
  // The store id is the query's dependency, so switching stores reads the other store's cheques.
  const cheques = useLocalQuery((db) => listStoreCheques(storeId, db), [storeId]);
  const banks = useChequeBanks(countryCode);
  const [filter, setFilter] = useState<ChequeFilter>('all');
  const [search, setSearch] = useState('');
  // Only the id is kept, not the row. The details are then drawn from the latest query result, and
  // a step that changes the status shows up without selecting again.
  const [selectedId, setSelectedId] = useState<string>();
  // Opens the customer picker only; the payment form depends on payerId, so closing the picker
  // does not close the form.
  const [isPicking, setPicking] = useState(false);
  const [payerId, setPayerId] = useState<string>();
  // Looks through all the rows, not the filtered ones, so a cheque stays open when the filter, the
  // search or its own new status takes it out of the list. It is undefined while the rows load or
  // when the id is no longer among them.
  const selected = cheques.data?.find(({ id }) => id === selectedId);

  // There are two kinds of empty: LoadState speaks when the store has no cheques at all, and
  // VirtualList when there are some but none fits the filter and search.
  const list = (
    <ListPane>
      <LoadState of={cheques} empty="No cheques yet">
        {(rows) => (
          <VirtualList
            label="Cheques"
            rows={filterChequeRows(rows, filter, search)}
            empty={<NoResults title="No cheques match" />}
            renderRow={(cheque) => (
              <ChequeQueueRow
                cheque={cheque}
                currencyCode={currencyCode}
                selected={cheque.id === selectedId}
                onPress={() => setSelectedId(cheque.id)}
              />
            )}
          />
        )}
      </LoadState>
    </ListPane>
  );

  // The shell's first row uses the same filter and search as the list, so what opens by itself is
  // the row seen at the top. When nothing matches there is no first row, and openFirst called
  // without a cheque clears the selection. The subtitle counts the unfiltered rows, so typing in
  // the search does not change the number of open cheques.
  return (
    <Page
      scrollable={false}
      subtitle={cheques.data ? `${countOpenCheques(cheques.data)} open` : WORDS_TO_COME}
      toolbar={<SearchField placeholder="Search customer or cheque number" value={search} onChange={setSearch} />}
      actions={
        <PageHeaderActions
          actions={[
            { key: 'record', label: 'Record cheque', icon: 'add', primary: true, onPress: () => setPicking(true) },
          ]}
        />
      }
    >
      <Stack gap="sm">
        <Chips label="Filter cheques" options={CHEQUE_FILTER_CHIPS} value={filter} onChange={setFilter} />
        <Text as="p" variant="sm" tone="muted">
          Pending cheques do not count in Sales until cleared.
        </Text>
      </Stack>
      <MasterDetailShell
        splitMinWidth={PATTERN_B_SPLIT_MIN}
        master={list}
        hasSelection={Boolean(selected)}
        first={cheques.data && filterChequeRows(cheques.data, filter, search)[0]}
        openFirst={(cheque) => setSelectedId(cheque?.id)}
        onClose={() => setSelectedId(undefined)}
        coverTitle="Cheque"
        detail={
          <DetailPane>
            {selected && <ChequeDetail cheque={selected} banks={banks} currencyCode={currencyCode} />}
          </DetailPane>
        }
        emptyDetail={<EmptyState icon="document-text-outline" title="Select a cheque to see details and next steps." />}
      />
      <CustomerQuickSelect
        visible={isPicking}
        title="Whose cheque is it?"
        storeId={storeId}
        currencyCode={currencyCode}
        excludeDefault
        onSelect={({ id }) => setPayerId(id)}
        onClose={() => setPicking(false)}
      />
      {payerId && (
        <TakePayment
          storeId={storeId}
          currencyCode={currencyCode}
          countryCode={countryCode}
          customerId={payerId}
          preferredTender="cheque"
          onClose={() => setPayerId(undefined)}
        />
      )}
    </Page>
  );
}

/**
 * Draws nothing until a store is selected, so the screen below can rely on having a store id.
 */
export function ChequesRoute() {
  const store = useAuthStore((auth) => auth.selectedStore);
  return (
    store && (
      <ChequesScreen
        storeId={store.id}
        currencyCode={knownCurrency(store.currency_code)}
        countryCode={store.country_code}
      />
    )
  );
}
