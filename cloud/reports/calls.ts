/*
 * Declares the shape of each report call: its query, its reply and a few words about it. Small
 * shapes such as the report, the outlet's catalog, the question and the period are spread into
 * several calls, so a change to one of them reaches each call that uses it. The replies with
 * figures are not written out one by one but built from REPORT_ROWS and REPORT_KPIS, one for each
 * report that has rows there. Checking with `satisfies` keeps the exact keys in the types while
 * each group still has to fit CallShapes.
 */
import { wordsOf } from '#db/schema/index.ts';
import {
  byWord,
  type CallShapes,
  cents,
  date,
  file,
  flag,
  integer,
  leftAlone,
  type Members,
  mapOf,
  maybe,
  note,
  number,
  oneOf,
  orNull,
  record,
  text,
  time,
} from '../contract/words.ts';
import type { ReadReportId } from './readers.ts';
import { REPORT_KPIS, REPORT_ROWS } from './report-rows.ts';

/**
 * A report is enabled exactly when its reasons are empty; the catalog works out the one from the
 * other. A reason with the code `permission` brings the right that is lacking, one with
 * `auto_rule` brings the rule, and so both fields may be left out.
 */
const report = record('Report', {
  id: text,
  title: text,
  domain: oneOf('sales', 'finance', 'staff', 'customers', 'inventory', 'fulfilment'),
  permission: note(text, 'the right that it asks for'),
  offline_core: note(flag, 'tills have it offline'),
  metric_ids: [text],
  phase: integer,
  enabled: flag,
  reasons: note(
    [
      {
        code: oneOf('permission', 'auto_rule'),
        message: note(text, 'a sentence'),
        lock: flag,
        permission: maybe(text),
        rule: maybe(text),
      },
    ],
    'why it is not enabled',
  ),
  surfaces: note([oneOf('till', 'cc')], 'cc is the library of the business'),
});

/**
 * Artifacts and exclusions are two halves of one list, so a report stands in one of them and never
 * in both. The till's call adds a version to this shape, and the library's call puts one such
 * shape for each outlet into a list.
 */
const outletCatalog = {
  store_id: text,
  store_name: text,
  audiences: [oneOf('b2c', 'b2b')],
  artifacts: [report],
  exclusions: note([report], 'those that are not enabled'),
} as const;

export const reportCatalogCalls = {
  'GET /reports/catalog': {
    about: 'Those of the till.',
    reply: { ...outletCatalog, version: note(integer, 'from 1') },
  },
  'GET /merchants/:merchantId/reports/catalog': {
    about: 'Those of the library.',
    reply: { outlets: [outletCatalog], resolved_artifacts: note([report], 'enabled where one of the outlets has it') },
  },
} satisfies CallShapes;

/**
 * One text, not a list: the contract does not look at the parts between the commas.
 */
const commaList = note(maybe(text), 'with commas between them');

/**
 * The figures and their export share this question, so the same filters can be sent to both. The
 * words for the channel come from the database schema, so that a channel added there is accepted
 * here as well.
 */
const question = {
  preset: note(maybe(text), 'today, thisWeek, thisMonth, lastMonth and the like; thisMonth, unless it says so'),
  from: note(maybe(date), 'goes before the preset'),
  to: note(maybe(date), 'goes before the preset'),
  channel: maybe(oneOf(...wordsOf('sales', 'channel'))),
  audience: maybe(oneOf('b2c', 'b2b')),
  store_id: maybe(text),
  store_ids: commaList,
  ...leftAlone({ csv_preset: maybe(text) }),
  agent_id: maybe(text),
  customer_id: maybe(text),
  row_dims: commaList,
  col_dims: commaList,
  measures: commaList,
};

/**
 * These two have a single word each, and leaving them out means no. Both calls of a report know
 * both: the figures take `compare` as it is and `async` among those left alone, the export the
 * other way round.
 */
const compare = maybe(oneOf('prior'));
const async = maybe(oneOf('1'));

/**
 * With the col_key `shop` and the measure `net`, a row holds the figure under `shop:net`, and the
 * sum over the columns under `__total__:net`.
 */
const columns = note(
  [
    {
      key: note(text, '"{col_key}:{measure}", the field of a row'),
      col_key: note(text, '"__total__" for the sum'),
      measure: text,
      labels: [text],
    },
  ],
  'of the pivot',
);

/**
 * The single word allowed in `report_id` is what tells the replies of the reports apart in
 * `byWord`. The same KPI shape serves the period itself and the one before, so the two can be
 * compared field by field. Spreading `false` adds nothing, so `columns` is there for the pivot
 * alone.
 */
function answerOf(reportId: ReadReportId): Members {
  // A report without KPIs gets an empty shape rather than none, so `kpis` is part of every answer.
  const kpis = REPORT_KPIS[reportId] ?? {};
  return {
    report_id: oneOf(reportId),
    rows: [REPORT_ROWS[reportId]],
    ...(reportId === 'pivot_builder' && { columns }),
    totals: note(mapOf(orNull(number)), 'sums of the fields that add up'),
    kpis,
    comparison: note(maybe({ note: text, kpis }), 'with the period before, where it was asked for'),
    coverage: { label: note(text, 'outlets, period and how the figures are to be read') },
    as_of: time,
    timezone: text,
  };
}

/**
 * Object.keys gives plain strings, and the cast holds only while REPORT_ROWS has no key that is
 * not a ReadReportId.
 */
const reportIds = Object.keys(REPORT_ROWS) as ReadReportId[];

/**
 * Each report gets a record with a name of its own, such as `report_pivot_builder`. A report added
 * to REPORT_ROWS thus appears in the reply without a change here.
 */
export const reportLibraryCalls = {
  'GET /merchants/:merchantId/reports/:reportId/data': {
    query: { ...question, compare, ...leftAlone({ async }) },
    reply: byWord('report_id', Object.fromEntries(reportIds.map((id) => [id, record(`report_${id}`, answerOf(id))]))),
  },
  'GET /merchants/:merchantId/reports/:reportId/export': {
    about:
      'The same as a CSV file, with its name in `Content-Disposition`. With `async` it answers 202 and {job_id, download_token}, once the file is ready.',
    query: { ...question, async, ...leftAlone({ compare }) },
    reply: file('*/*'),
  },
  'GET /merchants/:merchantId/reports/exports/:jobId/file': { query: { token: text }, reply: file('text/csv') },
} satisfies CallShapes;

/**
 * Either end may be left out, so a period can be open on one side or on both.
 */
const period = { from: maybe(date), to: maybe(date) };

/**
 * Null says that a book does not have the record at all, while a field left out says only that
 * this field is not given.
 */
const side = note(
  orNull({ amount_cents: maybe(cents), status: maybe(text), quantity: maybe(number) }),
  'null: not in it',
);

/**
 * In the comparison, `sides` is keyed by the ids listed in `books`, which also carry the titles to
 * show. A price that may be null is still sent, whereas a cost that the reader may not see is left
 * out altogether.
 */
export const outletReportCalls = {
  'GET /stores/:storeId/listing-exceptions': {
    about: 'What was sold lately although the outlet does not list it.',
    reply: {
      rows: [
        {
          id: text,
          kind: oneOf('order', 'sale'),
          created_at: time,
          exceptions: [
            {
              timing: orNull(oneOf('sold_before_delist', 'never_listed')),
              reason: orNull(oneOf('off_catalog', 'product_inactive')),
            },
          ],
        },
      ],
    },
  },
  'GET /stores/:storeId/agreed-prices/report': {
    query: period,
    reply: {
      data: {
        rows: [
          {
            sale_id: text,
            line_id: text,
            sold_at: time,
            store_id: text,
            store_name: text,
            product_name: orNull(text),
            quantity: number,
            unit: orNull(text),
            public_unit_price_cents: note(orNull(cents), 'what the outlet charged'),
            unit_price_cents: cents,
            unit_cost_cents: note(maybe(cents), 'left out for those who may not see costs'),
            approver_name: note(orNull(text), 'null: sold below the price without an approval'),
            is_old_price: note(
              flag,
              'the outlet had charged it until more than a day before, or for less than a day, or costs twice as much today',
            ),
            cashier_name: orNull(text),
            given_away_cents: cents,
          },
        ],
        totals: { given_away_cents: cents },
      },
    },
  },
  'GET /stores/:storeId/sales-comparison': {
    about: 'Where the records of the tills and the sales book of the cloud differ.',
    query: period,
    reply: {
      books: note([{ id: text, title: text }], 'two'),
      records: [
        {
          title: text,
          sku: orNull(text),
          details: [{ field: oneOf('amount', 'status', 'stock', 'missing_side'), book: text }],
          sides: note(mapOf(side), "by the book's id"),
        },
      ],
    },
  },
} satisfies CallShapes;

/**
 * As returns are lines with amounts below zero, a plain sum is already net: a sale of 500 and a
 * return of 200 add up to 300. The dates have other names here than in `period`, which is why it
 * is not used.
 */
export const salesExportCalls = {
  'GET /analytics/export/sales': {
    about: 'A line for each sale, and for each return with amounts below zero and its sale in `return_of`.',
    query: { store_id: maybe(text), start_date: maybe(date), end_date: maybe(date) },
    reply: file('text/csv'),
  },
} satisfies CallShapes;
