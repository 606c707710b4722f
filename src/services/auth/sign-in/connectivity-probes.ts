// After a sign-in that failed on the network: is it this device, their network, or us?

import { nowMs, SECOND_MS } from '#lib/time.ts';
import { dotted } from '#lib/values.ts';
import { API_BASE_URL, atKnownCloud } from '#platform/api-base-url.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { getCachedNetworkStatus, type NetworkStatus } from '#platform/network.ts';
import {
  type ConnectivityVerdict,
  classifyLoginConnectivityProbes,
  type ProbeOutcome,
} from './connectivity-verdict.ts';

const PROBE_TIMEOUT_MS = 4 * SECOND_MS;

interface Probe {
  outcome: ProbeOutcome;
  /**
   * Null when no response arrived or none was asked for. An opaque response reports 0.
   */
  status: number | null;
  /**
   * Null when no request was timed, as with a skipped probe or an unknown cloud.
   */
  ms: number | null;
}

export interface LoginConnectivityReport extends ConnectivityVerdict {
  network: NetworkStatus;
  apiHost: string;
  generalInternet: ProbeOutcome;
  generalInternetMs: number | null;
  apiHealth: ProbeOutcome;
  apiHealthStatus: number | null;
  apiHealthMs: number | null;
  alternateApiHost: string | null;
  alternateApiHealth: ProbeOutcome;
  alternateApiHealthStatus: number | null;
  alternateApiHealthMs: number | null;
  /** One line that a user can read out to support. */
  supportDetailsLine: string;
}

const SKIPPED: Probe = { outcome: 'skipped', status: null, ms: null };

async function probeUrl(url: string, mode: RequestMode = 'cors'): Promise<Probe> {
  const started = nowMs();
  const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS);
  try {
    // Without 'no-store' a cached answer could pass for a working connection.
    const { ok, type, status } = await fetch(url, { mode, signal, cache: 'no-store', credentials: 'omit' });
    // A cross-origin response can't be read; getting one at all proves the connection.
    const arrived = mode === 'no-cors' && (type === 'opaque' || status === 0);
    // An opaque response has `ok` false and status 0, so `ok` alone would report a reachable site
    // as an HTTP error. In 'cors' mode a 503 stays 'http_error' with its status.
    return { outcome: ok || arrived ? 'ok' : 'http_error', status, ms: nowMs() - started };
  } catch {
    // The signal aborts only through its timeout, so an aborted signal means too slow, and any
    // other rejection means that the connection failed.
    return { outcome: signal.aborted ? 'timeout' : 'fail', status: null, ms: nowMs() - started };
  }
}

/** While nobody knows which cloud is this device's own, none is asked. */
const probeCloud = (url: string): Promise<Probe> =>
  atKnownCloud(url).then(
    (address) => probeUrl(address),
    () => ({ outcome: 'fail', status: null, ms: null }),
  );

async function probeGeneralInternet(): Promise<Probe> {
  // probeUrl turns failures into outcomes, so one dead address does not reject the whole batch.
  const probes = await Promise.all(BUILD_SETTINGS.internetProbeUrls.map((url) => probeUrl(url, 'no-cors')));
  const byTime = probes.toSorted((a, b) => (a.ms ?? 0) - (b.ms ?? 0));
  // The fastest success wins: with a failure after 40 ms and successes after 300 and 900 ms, the
  // result is ok with 300 ms.
  const reached = byTime.find((probe) => probe.outcome === 'ok');
  if (reached) return reached;
  // `every` is also true for an empty list, which then yields SKIPPED. A mix is a failure with the
  // longest time: a failure after 40 ms and a timeout after 4000 ms give 'fail' with 4000 ms.
  if (probes.every((probe) => probe.outcome === 'timeout')) return probes[0] ?? SKIPPED;
  return { outcome: 'fail', status: null, ms: byTime.at(-1)?.ms ?? null };
}

/**
 * `new URL` throws on text that it can't parse, so canParse is asked first and the callers get
 * null.
 */
const resolveUrl = (url: string, base?: string): URL | null => (URL.canParse(url, base) ? new URL(url, base) : null);

/**
 * Falls back to cutting the text when it is no absolute URL: 'host/api' gives 'host', while '/api'
 * leaves nothing before its slash and is returned whole.
 */
const hostOf = (url: string): string => resolveUrl(url)?.host || url.replace(/^https?:\/\//, '').split('/')[0] || url;

function alternateHealthUrl(): string | null {
  const { devDomain, productionHealthUrl, stagingHealthUrl } = BUILD_SETTINGS;
  // The base matters only for a relative API address, which then counts as being on the
  // development domain.
  const api = resolveUrl(API_BASE_URL, `https://${devDomain}`);
  // Picks a cloud other than the one in use: production for a device on the development domain,
  // staging for the rest. An address that can't be parsed gives null, and the probe is skipped.
  return api && (api.hostname.endsWith(devDomain) ? productionHealthUrl : stagingHealthUrl);
}

function isApiCrossOrigin(): boolean {
  const page = globalThis.window?.location;
  const api = page && resolveUrl(API_BASE_URL, page.href);
  // A relative API address takes the page's own origin and so is not cross-origin. Without a
  // window the answer is false.
  return Boolean(api) && api?.origin !== page.origin;
}

/**
 * Gives 'ok 85ms', 'http 503', or the bare outcome, such as 'timeout' or 'skipped'.
 */
function label({ outcome, status, ms }: Probe): string {
  if (outcome === 'ok' && ms !== null) return `ok ${ms}ms`;
  return outcome === 'http_error' ? `http ${status ?? 'error'}` : outcome;
}

/** Takes four seconds at most and never fails. */
export async function runLoginConnectivityProbes(): Promise<LoginConnectivityReport> {
  const network = getCachedNetworkStatus();
  const alternateUrl = alternateHealthUrl();
  // The checks run side by side, so their waiting times overlap instead of adding up. A trailing
  // slash is cut from the base address so that the path does not get two.
  const [internet, api, alternate] = await Promise.all([
    probeGeneralInternet(),
    probeCloud(`${API_BASE_URL.replace(/\/$/, '')}/healthz`),
    alternateUrl ? probeCloud(alternateUrl) : SKIPPED,
  ]);
  const findings = {
    apiHost: hostOf(API_BASE_URL),
    generalInternet: internet.outcome,
    generalInternetMs: internet.ms,
    apiHealth: api.outcome,
    apiHealthStatus: api.status,
    apiHealthMs: api.ms,
    alternateApiHost: alternateUrl && hostOf(alternateUrl),
    alternateApiHealth: alternate.outcome,
    alternateApiHealthStatus: alternate.status,
    alternateApiHealthMs: alternate.ms,
  };
  const webCrossOriginApi = isApiCrossOrigin();
  const verdict = classifyLoginConnectivityProbes({
    ...findings,
    phoneLooksOnline: network.isOnline,
    webCrossOriginApi,
  });
  // Optional parts come in as false or null when they don't apply, for example an unknown network
  // type. The tests match the order of the parts, with the support code first and the API host
  // last.
  const supportDetailsLine = dotted(
    verdict.supportCode,
    `side=${verdict.faultSide}`,
    network.type !== 'unknown' && network.type,
    `internet ${label(internet)}`,
    `tavo ${label(api)}`,
    findings.alternateApiHost && `other-api ${label(alternate)} ${findings.alternateApiHost}`,
    webCrossOriginApi && 'cross-origin',
    findings.apiHost,
  );
  console.info('[LoginConnectivityProbe]', supportDetailsLine);
  return { network, ...findings, ...verdict, supportDetailsLine };
}
