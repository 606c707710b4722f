// Checks the two things that a till needs before it can sell: a signed-in user, and their outlet with its products.
import { getAppState } from '#db/app-state.ts';
import { withLocalDb } from '#db/connection.ts';
import { reportOf } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { collectSupportEnvironment, formatSupportEnvironmentLines } from './environment.ts';

type Identity = Record<'userId' | 'username' | 'storeId' | 'deviceId', string | null> & { hasToken: boolean };

export interface AuthStoreDiagnosis {
  timestamp: string;
  secureStorage: Identity;
  localDatabase: {
    stores: number;
    products: number;
    inventory: number;
    activeStoreId: string | null;
    /**
     * Left out when the user or outlet id is missing, which means not checked; false means that no
     * membership row was found.
     */
    membershipExists?: boolean;
  };
  /**
   * Entry n here belongs to entry n of recommendations; check adds them in pairs.
   */
  issues: string[];
  recommendations: string[];
  /** What stopped the diagnosis before its checks. */
  error?: string;
}

const log = (line: string) => console.info(`[DIAGNOSTIC] ${line}`);
const numbered = (lines: string[]) => lines.map((line, index) => `  ${index + 1}. ${line}`);

/**
 * Writes whether a value is there, not the value, so names and ids stay out of these lines. The
 * test is truthiness: a count of 0 is logged as missing, 12 as present.
 */
function logPresence(step: string, values: object): void {
  log(step);
  for (const [name, value] of Object.entries(values)) log(`  ${name}: ${value ? 'present' : 'missing'}`);
}

/**
 * The values are read in turn and returned together, so one failed read leaves the diagnosis with
 * its blank identity.
 */
const readIdentity = async (): Promise<Identity> => ({
  hasToken: Boolean(await secureStorage.getAuthToken()),
  userId: await secureStorage.getUserId(),
  username: await secureStorage.getUsername(),
  storeId: await secureStorage.getCurrentStoreId(),
  deviceId: await secureStorage.getDeviceId(),
});

/** Fills `found` as it goes, so that a failure leaves what was read before it. Returns the active outlets' ids. */
const readDatabase = ({ userId, storeId }: Identity, found: AuthStoreDiagnosis['localDatabase']) =>
  withLocalDb(async (db) => {
    // The rows text becomes part of the SQL itself, so it must be fixed text from this code; ids
    // go through params.
    const count = async (rows: string, params: string[] = []) =>
      (await db.first<{ count: number }>(`SELECT COUNT(*) AS count FROM ${rows}`, params))?.count ?? 0;
    const stores = await db.all<{ id: string }>('SELECT id FROM stores WHERE is_active = 1');
    found.stores = stores.length;
    found.products = await count('products WHERE is_active = 1');
    found.inventory = await count('inventory');
    found.activeStoreId = await getAppState('active_store_id', db);
    if (userId && storeId) {
      found.membershipExists = (await count('store_members WHERE user_id = ? AND store_id = ?', [userId, storeId])) > 0;
    }
    return stores.map(({ id }) => id);
  });

/**
 * Works on what was read before and adds findings to the diagnosis it is given. The outlet ids
 * come separately, because the diagnosis keeps just their number.
 */
function check(diagnosis: AuthStoreDiagnosis, storeIds: string[]): void {
  const { hasToken, userId, username, storeId } = diagnosis.secureStorage;
  const report = (issue: string, recommendation: string) => {
    diagnosis.issues.push(issue);
    diagnosis.recommendations.push(recommendation);
  };
  // One missing value or three give a single finding, since logging in again is the advice in each
  // case.
  if (!hasToken || !userId || !username) {
    report('Authentication data missing from secure storage', 'User needs to log in again');
  }
  if (!storeId) report('No current store ID in secure storage', 'User needs to select or create a store');
  // An empty table is reported on its own, because a stored outlet id could not match anything
  // then. With id a and outlets [b] the second branch reports the mismatch.
  if (storeIds.length === 0) {
    report('No stores found in local database', 'User needs to create a store or sync from server');
  } else if (storeId && !storeIds.includes(storeId)) {
    report(
      'Current store ID does not match any store in database',
      'Clear current store ID or sync stores from server',
    );
  }
  if (diagnosis.localDatabase.products === 0) {
    report('No products in local database', 'Seed sample products or sync from server');
  }
}

/** Never fails, and holds no part of the token. */
export async function diagnoseAuthAndStore(): Promise<AuthStoreDiagnosis> {
  // Starts with blank values, so a diagnosis that stops early still has a full shape for the
  // summary.
  const diagnosis: AuthStoreDiagnosis = {
    timestamp: nowIso(),
    secureStorage: { hasToken: false, userId: null, username: null, storeId: null, deviceId: null },
    localDatabase: { stores: 0, products: 0, inventory: 0, activeStoreId: null },
    issues: [],
    recommendations: [],
  };
  log('='.repeat(70));
  try {
    diagnosis.secureStorage = await readIdentity();
    logPresence('1. Secure storage', diagnosis.secureStorage);
    // Must follow readIdentity, whose ids decide whether the membership is looked up. The counts
    // are written straight into the object passed in.
    const storeIds = await readDatabase(diagnosis.secureStorage, diagnosis.localDatabase);
    logPresence('2. Local database', diagnosis.localDatabase);
    check(diagnosis, storeIds);
    ['3. Analysis', ...numbered(diagnosis.issues), ...numbered(diagnosis.recommendations)].forEach(log);
  } catch (error) {
    console.error('[DIAGNOSTIC] ❌ Error during diagnosis:', error);
    // The error is kept instead of thrown. If reading failed, issues is still empty, as check had
    // not run.
    diagnosis.error = reportOf(error);
  }
  log('='.repeat(70));
  return diagnosis;
}

function statusLine({ error, issues }: AuthStoreDiagnosis): string {
  // The error has to be tested first: a diagnosis that stopped while reading has no issues and
  // would otherwise count as passed.
  if (error) return `  ❌ The diagnosis stopped: ${error}`;
  return issues.length === 0 ? '  ✅ All checks passed' : `  ⚠️ ${issues.length} issue(s) found`;
}

export async function getAuthStoreDiagnosticSummary(): Promise<string> {
  const [diagnosis, environment] = await Promise.all([diagnoseAuthAndStore(), collectSupportEnvironment()]);
  const { secureStorage: stored, localDatabase: local, issues, recommendations } = diagnosis;
  return [
    '=== AUTH & STORE DIAGNOSTIC SUMMARY ===',
    '',
    ...formatSupportEnvironmentLines(environment),
    '',
    'Secure Storage:',
    `  Token: ${stored.hasToken ? '✓' : '✗'}`,
    `  User: ${stored.username ?? 'N/A'} (${stored.userId ?? 'N/A'})`,
    `  Store: ${stored.storeId ?? 'N/A'}`,
    '',
    'Local Database:',
    `  Stores: ${local.stores}`,
    `  Products: ${local.products}`,
    `  Inventory: ${local.inventory}`,
    `  Active Store ID: ${local.activeStoreId ?? 'N/A'}`,
    '',
    'Status:',
    statusLine(diagnosis),
    '',
    ...(issues.length > 0
      ? ['Issues:', ...numbered(issues), '', 'Recommendations:', ...numbered(recommendations)]
      : []),
    '',
    '='.repeat(39),
  ].join('\n');
}
