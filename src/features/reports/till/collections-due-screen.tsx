/*
 * Lists the customers who owe this outlet, with the amount and the age of the oldest open order.
 * The load reads all debtors the viewer may see, and the search then narrows them in memory.
 * Figures, table and CSV take the narrowed rows, so they agree with each other; only the empty
 * texts look at the full list, to tell a failed search from a day without debts. The load takes no
 * range, as the debts are those of the present moment.
 */
import { useState } from 'react';
import { buildCustomerDetailHref } from '#features/customers/account/detail-href.ts';
import { router } from '#features/shell/navigation.tsx';
import { holdsSearch } from '#lib/search.ts';
import { nowIso, nowMs } from '#lib/time.ts';
import { type CollectionDueRow, summarizeCollections } from '#services/customers/collecting/debtors.ts';
import { isViewerSalesRep } from '#services/reports/sales-rep-viewer.ts';
import { buildCollectionsCsv } from '#services/reports/till/till-csv.ts';
import { listCollectionsDue } from '#services/sales/allocations/collections-due.ts';
import { ListRow, StatusBadge, Text } from '#ui/index.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { useTillReport } from '../use-till-report.ts';
import { formatCount, kpi, moneyColumn } from './report-parts.tsx';

/** Marked only from the second week on, so that the old ones are seen. */
function Age({ row: { ageDays, ageLabel } }: { row: CollectionDueRow }) {
  // An unknown age stays muted as well. Day 7 is still plain, 8 to 30 give a warning, and 31 is
  // the first day shown as danger.
  if (ageDays === null || ageDays <= 7) return <Text tone="muted">{ageLabel}</Text>;
  return <StatusBadge label={ageLabel} tone={ageDays <= 30 ? 'warning' : 'danger'} />;
}

const openAccount = (row: CollectionDueRow) => router.push(buildCustomerDetailHref(row.customerId, { tab: 'credit' }));

export function CollectionsDueScreen() {
  const report = useTillReport({
    loadFailed: 'Could not load collections from this device.',
    // The role is looked up first, because the list needs it: a sales rep's own id goes in as
    // salesRepViewerId, and null goes in for other users.
    load: async ({ storeId, userId }, db) =>
      listCollectionsDue(
        storeId,
        nowMs(),
        {
          salesRepViewerId: (await isViewerSalesRep(storeId, userId, db)) ? userId : null,
        },
        db,
      ),
  });
  const [search, setSearch] = useState('');
  const { data: debtors = [], money } = report;
  const rows = debtors.filter((row) => holdsSearch(search, row.name));
  // Counts the filtered rows, so a search also changes the sum due and the number owing.
  const { count, dueCents } = summarizeCollections(rows);
  return (
    <ReportFrame<CollectionDueRow>
      {...report.frame}
      subtitle="Customer account due · age of the oldest open order"
      searchQuery={search}
      onSearchChange={setSearch}
      searchPlaceholder="Search customers"
      kpis={[kpi('Due', money(dueCents)), kpi('Owing', formatCount(count))]}
      tableTitle="Who owes"
      rows={rows}
      columns={[
        { key: 'name', label: 'Customer', width: 220 },
        moneyColumn('due', 'Due', 140, (row) => row.dueCents),
        {
          key: 'age',
          label: 'Open',
          width: 140,
          render: (row) => <Age row={row} />,
        },
      ]}
      keyExtractor={(row) => row.customerId}
      onRowPress={openAccount}
      renderMobileRow={(row) => (
        <ListRow
          title={row.name}
          subtitle={row.ageLabel}
          value={money(row.dueCents)}
          onPress={() => openAccount(row)}
        />
      )}
      emptyTitle={debtors.length > 0 ? 'No matching customers' : 'Nobody owes right now'}
      emptyHint={
        debtors.length > 0 ? 'Try a different name.' : 'Customers with a due balance on this outlet will appear here.'
      }
      exportMenu={report.exportMenu({
        // The name carries the day of the export, cut from the first ten characters of the ISO
        // time, since there is no range start to name it by.
        csv: () => ({ fileName: `collections_due_${nowIso().slice(0, 10)}.csv`, content: buildCollectionsCsv(rows) }),
        done: 'Collections CSV downloaded',
        failed: 'Could not export collections.',
      })}
    />
  );
}
