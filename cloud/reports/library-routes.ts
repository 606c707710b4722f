// A report of the business library, as figures or as a file. Both come from the same rows.

import { formatBusinessDates, resolveStoreTimezone } from '#lib/calendar/index.ts';
import { buildCsv, type CsvValue, spreadsheetText } from '#lib/csv.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { SEES_COST, tellsCost } from '#lib/trade/money/costs.ts';
import type { Right } from '#lib/trade/people/rights.ts';
import { firstNumber, type JsonRecord, sumBy } from '#lib/values.ts';
import { type Call, described, withAccount } from '../core/call.ts';
import { found } from '../core/refusal.ts';
import { readToken, signToken } from '../core/signing.ts';
import { withoutCosts } from '../members/costs.ts';
import { inBusiness } from '../members/entries.ts';
import { reportLibraryCalls } from './calls.ts';
import { libraryReport } from './catalog.ts';
import { MEASURE_FIELDS } from './pivot.ts';
import { READERS } from './readers.ts';
import { commaList, priorScope, type ReportAnswer, type ReportReader, type ReportScope, scopeOf } from './scope.ts';

/**
 * The right to take a report away as a file, asked for on top of the report's own permission.
 */
const EXPORT = 'reports:export';

/** Each report then asks for its own. */
const REPORT_VIEWS = [
  'reports:view_sales',
  'reports:view_inventory',
  'reports:view_financial',
  'reports:view_staff',
] as const;

/**
 * How long a download token can be used after it was handed out.
 */
const DOWNLOAD_MS = 10 * MINUTE_MS;

/**
 * Finds the report and its reader and builds the scope from the report's own permission and the
 * extra rights. Nothing is read until `read` is called, so the same reader can also serve the
 * earlier period.
 */
function open(call: Call, ...rights: Right[]) {
  const id = call.params.reportId ?? '';
  const { permission } = found(libraryReport(id), 'Report');
  const reader = found(READERS[id], 'Report');
  return { id, read: (scope: ReportScope) => readFor(scope, reader), scope: scopeOf(call, permission, ...rights) };
}

/** Whoever may not set prices gets the report without what the goods cost. */
function readFor(scope: ReportScope, read: ReportReader): ReportAnswer {
  // Columns name their measure in a value, not in a key, so those that tell a cost are filtered
  // here before withoutCosts goes over the answer.
  const answer = read(scope);
  if (scope.holds(SEES_COST)) return answer;
  const columns = answer.columns?.filter(({ measure }) => !tellsCost(String(measure)));
  return withoutCosts({ ...answer, columns });
}

/**
 * Rows need not share the same keys. The union keeps them in the order in which they first appear,
 * which becomes the column order of a plain file.
 */
const fieldsOf = (rows: JsonRecord[]) => [...new Set(rows.flatMap(Object.keys))];

/** Pieces and kilos make no sum. */
const addsUp = (field: string) => /_(cents|count)$/.test(field) && !/^(unit|avg|average|basket|moq)_/.test(field);

/**
 * Goes by the field's name: booked_cents and visit_count are added up, while quantity and
 * avg_dwell_seconds are not. A missing value counts as 0.
 */
const sumsOf = (rows: JsonRecord[]) =>
  Object.fromEntries(
    fieldsOf(rows)
      .filter(addsUp)
      .map((field) => [field, sumBy(rows, (row) => firstNumber(row[field]) ?? 0)]),
  );

/**
 * The first outlet's days stand for the whole scope; without an outlet the text is empty.
 */
const periodOf = ({ outlets: [days] }: ReportScope): string => (days ? formatBusinessDates(days.first, days.last) : '');

/**
 * Reads like "3 outlets · period · basis". Empty parts are left out together with their separator.
 */
function coverageOf(scope: ReportScope, { basis, isOfNow }: ReportAnswer): string {
  const { outlets } = scope;
  const where = outlets.length === 1 ? outlets[0]?.store.name : `${outlets.length} outlets`;
  return [where, isOfNow ? 'As of now' : periodOf(scope), basis].filter(Boolean).join(' · ');
}

/**
 * The scope and the answer must both be those of the earlier period. The note names one amount,
 * the first of the two that is there, in the first outlet's currency; without either it names the
 * period alone.
 */
function comparisonOf(scope: ReportScope, { kpis = {} }: ReportAnswer) {
  const cents = firstNumber(kpis.net_merchandise_cents, kpis.outstanding_cents);
  const figure =
    cents === null ? '' : `: ${formatCurrency(cents, knownCurrency(scope.outlets[0]?.store.currency_code))}`;
  return { note: `Compared with ${periodOf(scope)}${figure}`, kpis };
}

/**
 * fields and headers must keep the same length and order, since csvFile fills the cells by field
 * under these headers. A report without columns uses its field names for both.
 */
function tableOf({ rows, columns }: ReportAnswer, { query }: ReportScope) {
  if (!columns) return { fields: fieldsOf(rows), headers: fieldsOf(rows), rows };
  const dims = commaList(query.row_dims);
  // Total columns are kept only when the query splits the figures into columns.
  const shown = columns.filter(({ col_key }) => query.col_dims || col_key !== '__total__');
  // A measure goes by its field, whose name says that the amounts are cents.
  const fieldOf = new Map(Object.entries<string>(MEASURE_FIELDS));
  // Labels May and Van give "May / Van" followed by the measure's field name. With no labels, the
  // field name stands alone.
  const headerOf = ({ labels, measure, col_key }: JsonRecord) =>
    [col_key === '__total__' ? 'Total' : (labels as string[]).join(' / '), fieldOf.get(String(measure))]
      .filter(Boolean)
      .join(' · ');
  return {
    fields: [...dims, ...shown.map(({ key }) => String(key))],
    headers: [...dims, ...shown.map(headerOf)],
    // A spreadsheet's own sum would count the total row too.
    rows: dims.length > 0 ? rows.filter((row) => !row.is_total) : rows,
  };
}

/**
 * Numbers stay numbers so that a spreadsheet can reckon with them; everything else goes through
 * spreadsheetText, and null becomes an empty cell.
 */
const cellOf = (value: unknown): CsvValue => (typeof value === 'number' ? value : spreadsheetText(String(value ?? '')));

/** With its days, so that two months' files can be told apart. */
function fileNameOf(id: string, { outlets: [days] }: ReportScope, { isOfNow }: ReportAnswer): string {
  // The set folds a single day into one date. A report as of now has no period, so its file bears
  // only the report's id.
  const period = days && !isOfNow ? [...new Set([days.first, days.last])] : [];
  return `${[id, ...period].join('_')}.csv`;
}

function csvFile(call: Call): Response {
  // Rights are checked here on each call, so a file fetched by token goes through the same check
  // as a direct export.
  const { id, read, scope } = open(call, EXPORT);
  const answer = read(scope);
  const { fields, headers, rows } = tableOf(answer, scope);
  const cells = rows.map((row) => fields.map((field) => cellOf(row[field])));
  return new Response(buildCsv(headers.map(spreadsheetText), cells), {
    headers: {
      'Content-Type': 'text/csv; charset=utf-8',
      'Content-Disposition': `attachment; filename="${fileNameOf(id, scope, answer)}"`,
      'Cache-Control': 'no-store',
    },
  });
}

export const reportLibraryRoutes = described(reportLibraryCalls, {
  'GET /merchants/:merchantId/reports/:reportId/data': inBusiness(REPORT_VIEWS, (call) => {
    const { id, read, scope } = open(call);
    const answer = read(scope);
    // False unless a comparison was asked for, and the comparison below is then undefined.
    const prior = call.query.compare === 'prior' && priorScope(scope);
    // A report with columns gets no automatic sums, since its rows may include a total row. Totals
    // from the reader are spread last and so replace sums of the same name.
    return {
      report_id: id,
      rows: answer.rows,
      columns: answer.columns,
      totals: { ...(!answer.columns && sumsOf(answer.rows)), ...answer.totals },
      kpis: answer.kpis ?? {},
      comparison: prior ? comparisonOf(prior, read(prior)) : undefined,
      coverage: { label: coverageOf(scope, answer) },
      as_of: call.cloud.nowIso(),
      timezone: resolveStoreTimezone(scope.outlets[0]?.store.timezone),
    };
  }),

  /** A job is only its token: the file is made when it is fetched, under the rights of that moment. */
  'GET /merchants/:merchantId/reports/:reportId/export': inBusiness('reports:export', (call) => {
    if (call.query.async !== '1') return csvFile(call);
    const { cloud, caller, params, query } = call;
    // Called for its checks alone: an unknown report or a missing right is refused now, not when
    // the file is fetched.
    open(call, EXPORT);
    const job_id = newSyncUuid();
    // The token carries everything the later request needs, so no job has to be stored.
    const claims = { job_id, user: caller.userId, params, query };
    const download_token = signToken(cloud, 'export', claims, cloud.now() + DOWNLOAD_MS);
    return Response.json({ job_id, download_token, status: 'ready' }, { status: 202 });
  }),

  'GET /merchants/:merchantId/reports/exports/:jobId/file': withAccount((call) => {
    const job = readToken(call.cloud, 'export', call.query.token);
    // The token must match both the job in the path and the signed-in user, so a token passed on
    // to somebody else yields no file.
    const isOwn = job?.job_id === call.params.jobId && job?.user === call.caller.userId;
    const { params, query } = found(isOwn && job, 'Export') as Pick<Call, 'params' | 'query'>;
    // The report and its filters come from the token, not from the address that was fetched, while
    // the caller remains the one signed in now.
    return csvFile({ ...call, params, query });
  }),
});
