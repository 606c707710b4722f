/*
 * Lists the payments collected on visits, with a total for each way of paying. The report's rows
 * are converted once and then used twice: all of them fill the table, while the totals leave out
 * bounced cheques. Ways of paying that clear later also tell how much of their total is still
 * open.
 */
import { ReportFrame } from '#features/reports/frame/report-frame.tsx';
import { libraryFrame } from '#features/reports/library/library-frame.tsx';
import { useMerchantCcReport } from '#features/reports/library/use-library-report.ts';
import { formatBusinessMinute } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { dotted, sumBy } from '#lib/values.ts';
import {
  toVisitCollectionRow,
  VISIT_COLLECTIONS_COPY,
  VISIT_TENDER_LABELS,
  type VisitCollectionRow,
} from '#services/field/reports/visit-collections.ts';
import { ListRow, Money, moneyFigure } from '#ui/index.ts';

/**
 * Says how it was paid and, if there is one, the status of the cheque. A row without a tender
 * skips the label lookup.
 */
const tenderOf = (row: VisitCollectionRow) => dotted(row.tender && VISIT_TENDER_LABELS[row.tender], row.cheque_status);

const amountOf = (row: VisitCollectionRow) => row.amount_cents;

export function VisitCollectionsArtifactScreen({ onBack }: { onBack?(): void }) {
  const report = useMerchantCcReport('field_visit_collections');
  const { currency } = report;
  const rows = (report.data?.rows ?? []).map(toVisitCollectionRow);
  // A bounced cheque brought no money in, so it is in no total, but it stays in the table with its
  // status.
  const standing = rows.filter((row) => row.cheque_status !== 'bounced');
  // One figure for each labelled tender, also when nothing was taken that way.
  const kpis = Object.entries(VISIT_TENDER_LABELS).map(([key, label]) => {
    const taken = standing.filter((row) => row.tender === key);
    const figure = moneyFigure(sumBy(taken, amountOf), currency);
    // The total includes cheques that are still open. With 5000 cleared, 3000 waiting and 2000
    // bounced, the figure is 8000 cents and the note says that 3000 has not cleared yet. When
    // nothing is open, only "Without bounced ones" remains.
    if (!CLEARS_LATER.includes(key)) return { key, label, ...figure };
    // The other reports count it on the day it clears.
    const openCents = sumBy(
      taken.filter((row) => row.cheque_status !== 'cleared'),
      amountOf,
    );
    const open = openCents > 0 && `${formatCurrency(openCents, currency)} has not cleared yet`;
    return { key, label, ...figure, meta: dotted(open, 'Without bounced ones') };
  });
  return (
    <ReportFrame<VisitCollectionRow>
      {...libraryFrame(report)}
      title={VISIT_COLLECTIONS_COPY.title}
      onBack={onBack}
      kpis={kpis}
      tableTitle="Collections"
      tableHint={VISIT_COLLECTIONS_COPY.hint}
      rows={rows}
      keyExtractor={(row) => row.id}
      columns={[
        { key: 'customer_name', label: 'Customer', width: 220 },
        { key: 'agent_name', label: 'Sales Rep', width: 160 },
        { key: 'tender', label: 'Paid by', width: 160, render: tenderOf },
        {
          key: 'recorded_at',
          label: 'Recorded',
          width: 172,
          render: (row) => formatBusinessMinute(row.recorded_at),
        },
        {
          key: 'amount',
          label: 'Amount',
          width: 130,
          align: 'right',
          render: (row) => <Money cents={row.amount_cents} currency={currency} />,
        },
      ]}
      renderMobileRow={(row) => (
        <ListRow
          title={row.customer_name}
          subtitle={dotted(row.agent_name, formatBusinessMinute(row.recorded_at))}
          {...moneyFigure(row.amount_cents, currency)}
          note={tenderOf(row)}
        />
      )}
      emptyTitle="No visit collections"
      emptyHint="Nothing was collected on a visit in this period."
    />
  );
}
