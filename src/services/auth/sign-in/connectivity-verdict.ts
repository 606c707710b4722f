/**
 * Turns the results of a few connectivity probes into one verdict: a support code, the side at
 * fault and the text shown to the user. An ordered list of rules is tried from the top, and the
 * first whose test accepts the findings supplies the verdict; a fallback answers when none does.
 * The order carries meaning, since a later rule can also fit findings that an earlier one is meant
 * to take. The code sends no request and keeps no state, so equal findings give equal verdicts.
 */
export type ProbeOutcome = 'ok' | 'timeout' | 'fail' | 'http_error' | 'skipped';

export type LoginFaultSide = 'this_device' | 'their_network' | 'vuno' | 'unclear';

export const LOGIN_CONNECTIVITY_SUPPORT_CODE = {
  PHONE_OFFLINE: 'PHONE_OFFLINE',
  CANT_REACH_VUNO: 'CANT_REACH_VUNO',
  VUNO_SERVICE_DOWN: 'VUNO_SERVICE_DOWN',
  SLOW_CONNECTION: 'SLOW_CONNECTION',
  API_ROUTE_MISMATCH: 'API_ROUTE_MISMATCH',
  SIGN_IN_GLITCH: 'SIGN_IN_GLITCH',
  CORS_BLOCKED: 'CORS_BLOCKED',
} as const;

interface ConnectivityFindings {
  phoneLooksOnline: boolean;
  generalInternet: ProbeOutcome;
  apiHealth: ProbeOutcome;
  /**
   * Read only while `apiHealth` is 'http_error'; beside any other outcome a status here has no
   * effect.
   */
  apiHealthStatus: number | null;
  alternateApiHealth?: ProbeOutcome;
  webCrossOriginApi?: boolean;
}

export interface ConnectivityVerdict {
  supportCode: keyof typeof LOGIN_CONNECTIVITY_SUPPORT_CODE;
  faultSide: LoginFaultSide;
  userTitle: string;
  userMessage: string;
}

/**
 * Gives 0 when the API did not answer with an HTTP error or the status is null, so the tests for
 * 500 and 404 can't match by accident.
 */
const apiStatus = (found: ConnectivityFindings): number =>
  (found.apiHealth === 'http_error' && found.apiHealthStatus) || 0;

/**
 * Builds the test for an API that gave no answer, narrowed by how the general internet probe
 * ended. An internet outcome of 'http_error' is in none of the lists below and falls through to
 * `UNEXPLAINED`.
 */
const apiSilentAndInternet =
  (...outcomes: ProbeOutcome[]) =>
  ({ apiHealth, generalInternet }: ConnectivityFindings): boolean =>
    (apiHealth === 'fail' || apiHealth === 'timeout') && outcomes.includes(generalInternet);

/** The first matching rule wins. */
const RULES: (ConnectivityVerdict & { when(found: ConnectivityFindings): boolean })[] = [
  {
    when: (found) => !found.phoneLooksOnline,
    supportCode: 'PHONE_OFFLINE',
    faultSide: 'this_device',
    userTitle: "You're Offline",
    userMessage: 'This device has no internet. Check Wi‑Fi or mobile data.',
  },
  {
    // A healthy API outranks the general probe: 'ok' here with `generalInternet` 'fail' is still
    // an interrupted sign-in, not a missing connection.
    when: (found) => found.apiHealth === 'ok',
    supportCode: 'SIGN_IN_GLITCH',
    faultSide: 'unclear',
    userTitle: 'Sign-In Interrupted',
    userMessage: 'Tavo looks reachable, but sign-in didn’t finish. Please try again.',
  },
  {
    // A 503 stops here and a 404 at the next rule, while a 403 fits neither and ends in
    // `UNEXPLAINED`.
    when: (found) => apiStatus(found) >= 500,
    supportCode: 'VUNO_SERVICE_DOWN',
    faultSide: 'vuno',
    userTitle: 'Tavo Service Problem',
    userMessage: 'Tavo is unavailable right now. Your passcode is not the problem. Try again shortly.',
  },
  {
    when: (found) => apiStatus(found) === 404,
    supportCode: 'API_ROUTE_MISMATCH',
    faultSide: 'unclear',
    userTitle: 'App Connection Needs Refresh',
    userMessage: 'Tavo needs an update. Close and reopen the app, or install the latest version.',
  },
  {
    // Has to stand before the rules for a silent API. With `apiHealth` 'fail' and
    // `generalInternet` 'ok' the next one would match too, and blame the network although the
    // alternate probe got through.
    when: (found) =>
      Boolean(found.webCrossOriginApi) && found.apiHealth === 'fail' && found.alternateApiHealth === 'ok',
    supportCode: 'CORS_BLOCKED',
    faultSide: 'unclear',
    userTitle: 'Sign-In Did Not Open',
    userMessage: 'Refresh Tavo. If it still fails, use the installed app.',
  },
  {
    when: apiSilentAndInternet('ok', 'skipped'),
    supportCode: 'CANT_REACH_VUNO',
    faultSide: 'their_network',
    userTitle: "This Network Can't Reach Tavo",
    userMessage: 'Your internet works, but this network cannot reach Tavo. Try mobile data or your trusted VPN.',
  },
  {
    when: apiSilentAndInternet('fail'),
    supportCode: 'PHONE_OFFLINE',
    faultSide: 'this_device',
    userTitle: 'Connection Problem',
    userMessage: 'This device cannot reach the internet. Check Wi‑Fi or mobile data.',
  },
  {
    when: apiSilentAndInternet('timeout'),
    supportCode: 'SLOW_CONNECTION',
    faultSide: 'their_network',
    userTitle: 'Connection Too Slow',
    userMessage: 'Your internet is taking too long. Try another connection.',
  },
];

const UNEXPLAINED: ConnectivityVerdict = {
  supportCode: 'CANT_REACH_VUNO',
  faultSide: 'their_network',
  userTitle: "Can't Reach Tavo",
  userMessage: 'This device cannot reach Tavo. Try another connection.',
};

export function classifyLoginConnectivityProbes(found: ConnectivityFindings): ConnectivityVerdict {
  // Picks the four fields by name, so that a rule's `when` stays out of the result and callers get
  // a fresh object instead of the shared table entry.
  const { supportCode, faultSide, userTitle, userMessage } = RULES.find((rule) => rule.when(found)) ?? UNEXPLAINED;
  return { supportCode, faultSide, userTitle, userMessage };
}
