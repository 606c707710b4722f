/*
 * Checks the report library, from CSV exports and a report's availability across outlets to saved
 * views, favourites, recent reports and date ranges. The exports run against a list of prepared
 * replies, the rest on plain values. Several inputs are damaged or incomplete, to fix what is kept
 * and what falls back.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { setApiFetch } from '#services/cloud/transport.ts';
import { fetchMerchantReportCsv } from './api.ts';
import {
  aggregateCcReportArtifacts,
  ccAvailabilityLabel,
  ccUnavailableReason,
  parseCachedMerchantReportCatalog,
} from './merchant-catalog.ts';
import { parseMerchantReportLibraryPrefs, recordRecentReport } from './preferences.ts';
import { daysSoFar, freshReportView, isValidCustomDateRange, restoreReportView, savedQueryOf } from './report-view.ts';
import { parseMerchantReportSavedView } from './saved-views.ts';

vi.mock('#platform/secure-storage.ts', () => ({ secureStorage: { getAuthToken: async () => 'token' } }));
afterEach(() => setApiFetch());

const job = (body: object) => Response.json(body, { status: 202 });

test.each([
  [[new Response('a', { headers: { 'Content-Disposition': 'attachment; filename="days.csv"' } })], 'days.csv'],
  [[job({ job_id: '../j', download_token: 't&' }), new Response('a')], 'export.csv'],
  [[job({ status: 'queued' })], 'Export queued'],
  [[new Response('<', { status: 202 })], 'Export job response was not JSON'],
  [[new Response('no', { status: 500 })], 'Export failed (500)'],
  [[job({ job_id: 'j', download_token: 't' }), new Response('', { status: 404 })], 'Export download failed (404)'],
])('export %# ends in its file or its reason, and no id changes the route', async (answers, outcome) => {
  const urls: string[] = [];
  // push returns the new length, so the first request gets answers[0] and the second, for a job's
  // file, answers[1].
  setApiFetch(async (url) => answers[urls.push(url) - 1]!);
  const file = fetchMerchantReportCsv('m', '../../users', {
    preset: 'today',
    store_ids: 'a,b',
    compare: true,
    async: false,
  });
  // A file gives its name and a rejection its message, so one string covers both outcomes.
  expect(
    await file.then(
      ({ filename }) => filename,
      ({ message }) => message,
    ),
  ).toBe(outcome);
  // The slashes in the report id are encoded, so it stays one segment of the path; async: false
  // and the keys not given are absent.
  expect(urls[0]).toMatch(/\/m\/reports\/\.\.%2F\.\.%2Fusers\/export\?preset=today&store_ids=a%2Cb&compare=prior$/);
  expect(urls.join()).not.toContain('../');
});

test.each([
  [['open', 'open'], 'All 2 outlets', null],
  [['open', 'permission'], '1 of 2 outlets', null],
  [['auto_rule', 'permission'], 'Permission required', 'auto_rule permission'],
  [['auto_rule', 'auto_rule'], 'Not applicable yet', 'auto_rule'],
  [['absent', 'absent'], 'Unavailable', 'This report was not resolved for the outlet.'],
  [[], 'Unavailable', 'This report is unavailable for every outlet.'],
])('a report that is %j at the outlets', (states, label, reason) => {
  // An outlet offers r, excludes it with a reason or, for absent, says nothing of it. The till
  // artifact belongs to another surface and must not become a second entry.
  const outlets = states.map((code, index) => ({
    store_id: `s${index}`,
    audiences: [],
    artifacts:
      code === 'open'
        ? [
            { id: 'r', enabled: true },
            { id: 'till', surfaces: ['till'] },
          ]
        : [],
    exclusions: code === 'absent' ? [] : [{ id: 'r', reasons: [{ code, message: code }] }],
  }));
  // Naming r here gives it an entry even when there are no outlets, as the last case needs.
  const catalog = parseCachedMerchantReportCatalog(
    JSON.stringify({ outlets, resolved_artifacts: [{ id: 'r', surfaces: ['cc'] }] }),
  );
  const entries = aggregateCcReportArtifacts(catalog);
  // One open outlet is enough for there to be no reason. Otherwise permission wins the label
  // although auto_rule comes first, and the reasons are joined, with equal ones given once.
  expect(entries.map((entry) => [ccAvailabilityLabel(entry), ccUnavailableReason(entry)])).toEqual([[label, reason]]);
});

test('a saved view comes back whole, commas in group names too; a damaged one as far as it can', () => {
  const restore = (query: object, report_id = 'pivot_builder') =>
    restoreReportView(
      'pivot_builder',
      parseMerchantReportSavedView(JSON.stringify({ report_id, updated_at: 'then', query })),
    );
  const fresh = freshReportView('pivot_builder');
  // The comma in "Gari, loose" must not split the name, and "100%2C" must not be decoded to
  // "100,". The empty colDims has to come back empty.
  const view = {
    ...fresh,
    from: '2026-01-01',
    to: '2026-01-31',
    outletIds: ['a', 'b'],
    colDims: [],
    collapsedGroups: ['Gari, loose', '100%2C'],
  };
  expect(restore(savedQueryOf('pivot_builder', view))).toEqual({ ...view, savedViewAt: 'then' });
  // Values that are not recognised fall back to the fresh ones, yet the view keeps its saved time.
  // A view saved for another report is ignored altogether, as the next line shows.
  expect(restore({ preset: 'yesterday', audience: 'b2x', compare: 'true' })).toEqual({ ...fresh, savedViewAt: 'then' });
  expect(restore({ preset: 'today' }, 'debtors')).toEqual(fresh);
});

test('stored favourites are cleaned, and eight recent reports kept', () => {
  const recent = [...'abcadefghi'].map((id) => ({ id, opened_at: 'then' }));
  const prefs = parseMerchantReportLibraryPrefs(JSON.stringify({ favorites: ['a', '', 3, 'a', 'b'], recent }));
  expect(prefs.favorites).toEqual(['a', 'b']);
  // Nine were stored: c moves to the front without leaving a second copy, and i is dropped.
  expect(
    recordRecentReport(prefs, 'c')
      .recent.map(({ id }) => id)
      .join(''),
  ).toBe('cabdefgh');
});

// 2024 is a leap year and 2023 is not. An unpadded month and an end before the start are refused
// too, while a single day is a range.
test.each([
  ['2024-02-29', '2024-02-29', true],
  ['2023-02-29', '2023-03-05', false],
  ['2024-3-01', '2024-03-05', false],
  ['2024-03-02', '2024-03-01', false],
])('%s to %s is a range: %s', (from, to, isValid) => expect(isValidCustomDateRange(from, to)).toBe(isValid));

// Today counts as a day, so 1 to 10 March is 10. A range that runs on is cut at today, a past one
// has its full 7, and one yet to begin gives 1 rather than 0.
test.each([
  [null, null, 10],
  ['2026-03-01', '2026-03-31', 10],
  ['2026-03-01', '2026-03-07', 7],
  ['2026-04-01', '2026-04-30', 1],
])('on the tenth, %s to %s has had %i days to sell', (from, to, days) =>
  expect(daysSoFar({ preset: 'thisMonth', from, to }, 'Africa/Accra', Date.parse('2026-03-10T09:00Z'))).toBe(days),
);
