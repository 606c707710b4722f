// The business's reports, which the cloud reckons: their figures and their files.
import * as v from 'valibot';
import { SECOND_MS } from '#lib/time.ts';
import { asRecord, firstText, parseJson } from '#lib/values.ts';
import { API_BASE_URL } from '#platform/api-base-url.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath, withQuery } from '#services/cloud/api-request.ts';
import { checked, listOf, textOrNull } from '#services/cloud/reply.ts';
import { apiFetch } from '#services/cloud/transport.ts';

const EXPORT_TIMEOUT_MS = 30 * SECOND_MS;

/**
 * The parameters a report accepts, in the order they are handed to the URL. ReportQuery is derived
 * from this list and reportPath copies these keys alone, so a new parameter has to be added here
 * to be sent.
 */
const QUERY_KEYS = [
  'preset',
  'from',
  'to',
  'channel',
  'audience',
  'store_id',
  'store_ids',
  'csv_preset',
  'compare',
  'agent_id',
  'customer_id',
  'row_dims',
  'col_dims',
  'measures',
  'async',
] as const;

type Switches = { compare?: boolean; async?: boolean };

/** Lists are joined by commas. */
export type ReportQuery = Switches &
  Partial<Record<Exclude<(typeof QUERY_KEYS)[number], keyof Switches>, string | null>>;

function reportPath(merchantId: string, reportId: string, part: 'data' | 'export', query: ReportQuery): string {
  // The two switches go out as values of their own, compare as prior and async as 1; when false
  // they become null and are left out. Preset today, store_ids a,b and compare true give
  // ?preset=today&store_ids=a%2Cb&compare=prior.
  const values = { ...query, compare: query.compare ? 'prior' : null, async: query.async ? 1 : null };
  const path = apiPath`/merchants/${merchantId}/reports/${reportId}/${part}`;
  return withQuery(path, Object.fromEntries(QUERY_KEYS.map((key) => [key, values[key]])));
}

const Fields = v.record(v.string(), v.unknown());

/**
 * Loose, so fields not named here are kept. A missing or null totals or kpis becomes an empty
 * record, while comparison and coverage may stay null or undefined and have to be checked by the
 * caller.
 */
const ReportData = v.looseObject({
  rows: listOf(Fields),
  columns: listOf(Fields),
  totals: v.nullish(Fields, {}),
  kpis: v.nullish(Fields, {}),
  comparison: v.nullish(v.looseObject({ note: textOrNull, kpis: v.nullish(Fields) })),
  coverage: v.nullish(v.looseObject({ label: textOrNull })),
  as_of: textOrNull,
  timezone: textOrNull,
});
export type ReportData = v.InferOutput<typeof ReportData>;

/** A refusal is the report's own to show. */
export const fetchMerchantReportData = (
  merchantId: string,
  reportId: string,
  query: ReportQuery = {},
  signal?: AbortSignal,
) =>
  checked(
    ReportData,
    apiClient.get(reportPath(merchantId, reportId, 'data', query), undefined, {
      signal,
      suppressPermissionDenied: true,
    }),
  );

/** Bypasses the API client: the reply is not JSON, and may outlast its time-out. */
async function getFile(path: string) {
  // Without a token the request still goes out, just with no Authorization header.
  const token = await secureStorage.getAuthToken();
  const response = await apiFetch(API_BASE_URL + path, {
    method: 'GET',
    headers: token ? { Authorization: `Bearer ${token}` } : {},
    signal: AbortSignal.timeout(EXPORT_TIMEOUT_MS),
  });
  // Matches the quoted form alone. Otherwise filename is undefined, which lets the defaults in the
  // callers' destructuring apply.
  const filename = /filename="([^"]+)"/.exec(response.headers.get('Content-Disposition') ?? '')?.[1];
  return { status: response.status, ok: response.ok, filename, content: await response.text() };
}

export async function fetchMerchantExportFile(merchantId: string, jobId: string, downloadToken: string) {
  const path = apiPath`/merchants/${merchantId}/reports/exports/${jobId}/file?token=${downloadToken}`;
  const { ok, status, filename = 'export.csv', content } = await getFile(path);
  if (!ok) throw new Error(`Export download failed (${status})`);
  return { filename, content };
}

/**
 * Ends in one of two ways: the reply is the file itself, or with status 202 it describes a job
 * whose file takes a second request. Each request has its own 30 seconds.
 */
export async function fetchMerchantReportCsv(merchantId: string, reportId: string, query: ReportQuery = {}) {
  const {
    ok,
    status,
    filename = `${reportId}.csv`,
    content,
  } = await getFile(reportPath(merchantId, reportId, 'export', query));
  if (!ok) throw new Error(`Export failed (${status})`);
  // 202 also counts as ok, so it has to be told apart here, or the job's JSON would be returned as
  // the CSV.
  if (status !== 202) return { filename, content };

  if (parseJson(content) === undefined) throw new Error('Export job response was not JSON');
  const job = asRecord(content);
  const [jobId, token] = [firstText(job.job_id), firstText(job.download_token)];
  // An unfinished job is not waited for: a reply with status queued and no token throws "Export
  // queued".
  if (!jobId || !token) throw new Error(job.status ? `Export ${job.status}` : 'Export job incomplete');
  return fetchMerchantExportFile(merchantId, jobId, token);
}
