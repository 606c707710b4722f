/*
 * Closes the till for a day or a longer range: what was sold, how the net leads to cash, and what
 * should be in the drawer. One load gathers the close and the money moved beside it, and both are
 * then passed together to the screen, the slip, the PDF and the CSV, so that these tell the same
 * figures. The slip and the PDF are built only when asked for. Apart from the sales rows of the
 * CSV, which are read at export, no figure here is loaded outside that one step.
 */
import type { LocalDb } from '#db/types.ts';
import { ShortNote } from '#features/shared/short-note.tsx';
import { PageName } from '#features/shell/page-name.tsx';
import { titleOf } from '#features/shell/routing/pages.ts';
import { businessRangeOf } from '#lib/calendar/index.ts';
import { errorMessage } from '#lib/values.ts';
import { showPrintResultFeedback } from '#services/printing/feedback.ts';
import { runPrintOrOfferSetup } from '#services/printing/setup-prompt.ts';
import { printTextSlip } from '#services/printing/text-slip.ts';
import { listCommercialSales } from '#services/reports/commercial-sales.ts';
import { ORDER_REPORT_MAX_WINDOW_DAYS } from '#services/reports/limits.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import type { SumLine } from '#services/reports/sum-lines.ts';
import {
  CASH_EXPECTED_NOTE,
  cashSalesLines,
  DRAWER_NOTE,
  drawerLines,
  loadCashDrawer,
} from '#services/reports/till/cash-drawer.ts';
import { computeDayClose, sumsOfClose } from '#services/reports/till/day-close.ts';
import {
  buildDayCloseHtml,
  buildDayCloseReceiptText,
  SOLD_ON_ACCOUNT,
} from '#services/reports/till/day-close-print.ts';
import {
  DAYS_BEFORE_NOTE,
  DAYS_BEFORE_TITLE,
  daysBeforeLines,
  handInLines,
  loadHandIn,
} from '#services/reports/till/hand-in.ts';
import { fromNetToCash, loadReceived, NO_MONEY, NOT_PAID_OUT, netToCashNote } from '#services/reports/till/received.ts';
import { buildDayCloseCsv } from '#services/reports/till/till-csv.ts';
import { Grid, KeyValueList, LinkButton, Section, Stack, showWarningToast, Text, useAction } from '#ui/index.ts';
import { SumsLine } from '../frame/day-sums-line.tsx';
import { periodParams } from '../frame/linked-period.ts';
import { ReportFrame } from '../frame/report-frame.tsx';
import { CustomDates } from '../library/library-filters.tsx';
import { useTillReport } from '../use-till-report.ts';
import { NO_TOTALS, type Period, sumSales } from './day-totals.ts';
import { basketText, formatCount, kpi, PickedDates } from './report-parts.tsx';
import { tenderTable } from './tender-view.tsx';

const TITLE = titleOf('/day-close');

/**
 * The order matters at the start: the close is computed from the sales, and the received money
 * needs both of them. The drawer and the hand-in are read by store and range alone. If one read
 * fails the whole load rejects, so a close is never shown with part of its money absent.
 */
async function loadDayClose(period: Period, db?: LocalDb) {
  const { storeId, range, timezone } = period;
  const sales = await sumSales(period, db);
  // The dates of the range go in beside the time zone, so the close knows which business days it
  // covers even when the sales are empty.
  const close = computeDayClose(sales, timezone, range.dates);
  const received = await loadReceived(sales, close, db);
  const drawer = await loadCashDrawer(storeId, range.start, range.end, timezone, db);
  const handIn = await loadHandIn(storeId, range.start, range.end, timezone, db);
  return { close, moved: { drawer, handIn, received } };
}

export function DayCloseScreen() {
  const report = useTillReport({
    preset: 'today',
    loadFailed: 'Could not load the day close from this device.',
    load: loadDayClose,
    // The frame's sums are taken from the close that was just loaded, not asked for separately, so
    // the two cannot differ.
    joinsSums: ({ close }) => sumsOfClose(close),
  });
  const { money, gate } = report;
  const { picked, setPicked } = report;
  // Until the first load is done the screen draws from empty totals, which spares each section a
  // check of its own. Neither print control can be pressed in that state: the action is disabled
  // without data, and the link in the drawer text is not drawn.
  const { close, moved } = report.data ?? { ...NO_TOTALS, moved: NO_MONEY };
  const { drawer, handIn, received } = moved;
  // A range is named by its first day only. The PDF that printing may fall back on has the same
  // name as the one from the export menu.
  const fileName = `day_close_${report.range.start}`;
  // A function and not a value, so the HTML is not built on each render but only when a PDF is
  // wanted, and then from the figures on screen.
  const page = () => buildDayCloseHtml(TITLE, gate.storeName, close, money, moved);
  // Used for a failed slip and for a failed PDF alike, so both end in a warning toast. The text
  // given here is the fallback for errors that bring no message of their own.
  const tellFailure = (error: unknown) => showWarningToast(errorMessage(error, 'Could not print the day close.'));
  // Three steps are handed over: print the slip, tell a failure, and export the page as a PDF
  // instead. The PDF step catches its own rejection, so a failure there is told by the same toast
  // and does not escape from the action.
  const slip = useAction(() =>
    runPrintOrOfferSetup(
      async () =>
        showPrintResultFeedback(await printTextSlip(buildDayCloseReceiptText(gate.storeName, close, money, moved))),
      tellFailure,
      () => reportExportService.exportPdf(fileName, page()).catch(tellFailure),
    ),
  );
  // Passes this report's period along, so the linked page opens on the same days as the figures it
  // explains.
  const returnsAndDiscounts = <PageName of="/returns-discounts" params={() => periodParams(report.period)} />;
  // Amounts taken off come in as 0 - cents. For a day without discounts that gives 0, where a
  // plain minus sign would give -0, which number formatting can print with a sign.
  const line = (label: string, cents: number, strong = false) => ({ label, value: money(cents), strong });
  // A line without isTotal passes undefined, which falls back to the default false, so only totals
  // are strong.
  const linesOf = (sum: readonly SumLine[]) => sum.map(({ label, cents, isTotal }) => line(label, cents, isTotal));

  return (
    <ReportFrame
      {...report.frame}
      lead={<PickedDates {...report} />}
      filtersSlot={
        <CustomDates
          from={picked?.start}
          to={picked?.end}
          maxDays={ORDER_REPORT_MAX_WINDOW_DAYS}
          onCustomRange={(from, to) => setPicked(businessRangeOf([from, to]))}
        />
      }
      subtitle="This outlet · what was sold, and what should be in the drawer"
      columnPrefsId="day-close"
      actions={
        gate.canExport
          ? [
              {
                key: 'slip',
                label: 'Print slip',
                icon: 'print-outline',
                disabled: !report.data || report.frame.loading,
                onPress: slip.run,
              },
            ]
          : []
      }
      kpis={[
        kpi('Net', money(close.netCents), { metricId: 'net_merchandise' }),
        kpi('Cash to count', money(drawer.totalCents)),
        kpi('Tickets', formatCount(close.txCount)),
        kpi('Basket', basketText(close.basketCents, money), { metricId: 'basket' }),
      ]}
      chartTitle="Cash drawer"
      chartIsList
      chart={
        <Stack>
          <KeyValueList items={linesOf([...drawerLines(drawer), ...handInLines(handIn)])} />
          <ShortNote title="Cash drawer" text={DRAWER_NOTE} />
          {report.data && report.range.start === report.range.end && (
            <Text as="p" variant="sm">
              Count the drawer and{' '}
              {gate.canExport ? <LinkButton onPress={slip.run}>print the slip</LinkButton> : 'print the slip'}, or write
              the sum down: then the day is closed.
            </Text>
          )}
        </Stack>
      }
      {...tenderTable(close, report)}
      emptyTitle="No sales in this range"
      exportMenu={report.exportMenu({
        // The loaded data keeps the sums but not the single sales, so the CSV reads those again
        // for the same range and time zone. The close and the moved money are still the ones on
        // screen.
        csv: async () => {
          const { start, end } = report.range;
          const sales = await listCommercialSales(gate.storeId ?? '', start, end, undefined, report.timezone);
          return {
            fileName,
            content: buildDayCloseCsv(gate.storeName, gate.generatedBy, close, sales, moved),
          };
        },
        // The same page builder serves the printing fallback, so a change to it shows in both.
        pdf: () => ({ fileName, content: page() }),
        done: 'Day close CSV downloaded',
        failed: 'Could not export the day close.',
      })}
    >
      <Grid min={360} gap="group">
        <Section title="Sales">
          <KeyValueList
            items={[
              line('Gross', close.grossCents),
              line('Discounts', 0 - close.discountCents),
              line('Tax charged', close.taxChargedCents),
              line('Returns', 0 - close.returnCents),
              line('Net', close.netCents, true),
            ]}
          />
          <Text as="p" variant="sm" tone="muted">
            “Gross” is without tax. Agreed discounts stand under {returnsAndDiscounts}.
          </Text>
        </Section>
        <Section title="From net to cash">
          <KeyValueList items={linesOf(fromNetToCash(received, drawer))} />
          <ShortNote title="From net to cash" text={netToCashNote(moved)} />
        </Section>
        {handIn.daysBefore.length > 0 && (
          <Section title={DAYS_BEFORE_TITLE}>
            <KeyValueList items={linesOf(daysBeforeLines(handIn))} />
            <ShortNote title={DAYS_BEFORE_TITLE} text={DAYS_BEFORE_NOTE} />
          </Section>
        )}
        <Section title="Of these sales">
          <KeyValueList
            items={[
              line('Tax of returns', close.taxCents - close.taxChargedCents),
              line('Tax after returns', close.taxCents),
              line(SOLD_ON_ACCOUNT, close.creditExtendedCents),
              ...(received.heldCents > 0 ? [line(NOT_PAID_OUT, received.heldCents)] : []),
              line('Cash expected', close.cashExpectedCents),
            ]}
          />
          <SumsLine lines={cashSalesLines(close, drawer)} money={money} />
          <ShortNote title="Of these sales" text={CASH_EXPECTED_NOTE} />
        </Section>
      </Grid>
    </ReportFrame>
  );
}
