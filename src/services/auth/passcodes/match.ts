/*
 * Checks a typed passcode against the hashes on the device and builds the signed-in user, outlet
 * and membership from the row that fits. The rows are narrowed by outlet, member, user and phone
 * first, and only then is the passcode compared. No row, no fitting hash and several possible
 * outlets each end in an `OfflinePasscodeError` with its own code. Nothing is written, and
 * failures are not counted here.
 */
import { sqliteOrderableTimestampSql } from '#db/timestamps.ts';
import type { LocalDb } from '#db/types.ts';
import { normalizePhoneDigits, phonesMatch } from '#lib/phone.ts';
import { asRecord, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import type { AuthUser, SelectedStore } from '#state/auth-store.ts';
import { loadSelectedStore } from '../selected-store.ts';
import { SQL_MAY_WORK } from './local-users.ts';
import type { PasscodeIdentity, PasscodeLockScope } from './lockout.ts';
import { SQL_LOGIN_PHONE } from './login-phones.ts';
import { OfflinePasscodeError } from './offline-passcode-error.ts';
import { matchesHash } from './stored-passcode.ts';

export interface OfflinePasscodeQuery extends PasscodeIdentity {
  passcode: string;
  storeId?: string | null;
  /** For somebody who is signed in already: they need no outlet, and none is asked for. */
  userId?: string | null;
  lockScope?: PasscodeLockScope;
}

export interface OfflinePasscodeMatch {
  user: AuthUser;
  /** Null for an owner of several outlets, who signs in without one. */
  store: SelectedStore | null;
  /**
   * Null whenever `store` is null.
   */
  member: {
    id: string;
    store_id: string;
    user_id: string;
    role: string;
    permissions: JsonRecord;
    requires_rotation: boolean;
    passcode_version: number;
    last_rotated_at: string | null;
  } | null;
  passcode: { algorithm: string; version: number; requires_rotation: boolean; last_rotated_at: string | null };
}

interface Membership {
  member_id: string;
  store_id: string;
  store_name: string | null;
  member_role: string;
  permissions: string | null;
}

interface Person {
  user_id: string;
  username: string | null;
  email: string | null;
  phone: string | null;
  login_phone: string | null;
  first_name: string | null;
  last_name: string | null;
  user_role: string | null;
  passcode_hash: string;
  passcode_salt: string;
  algorithm: string;
  version: number;
  requires_rotation: number;
  last_rotated_at: string | null;
}

/**
 * The membership columns come from a LEFT JOIN and are null together, so a check of `member_id`
 * tells the compiler about the others too.
 */
type Credential = Person & (Membership | Record<keyof Membership, null>);

/**
 * One row for each user and outlet, the latest changed passcode first. A null parameter switches
 * its filter off. Users without a working membership drop out unless ?4 names them, which is how
 * somebody already signed in is found without an outlet.
 */
const CREDENTIALS = `
  SELECT u.id AS user_id, u.username, u.email, u.phone, ${SQL_LOGIN_PHONE} AS login_phone, u.first_name, u.last_name,
         u.role AS user_role, p.passcode_hash, p.passcode_salt, p.algorithm, p.version, p.requires_rotation,
         p.last_rotated_at, m.id AS member_id, m.store_id, s.name AS store_name, m.role AS member_role, m.permissions
  FROM users u
  JOIN user_passcodes p ON p.user_id = u.id
  LEFT JOIN store_members m ON m.user_id = u.id AND ${SQL_MAY_WORK}
  LEFT JOIN stores s ON s.id = m.store_id
  WHERE u.is_active = 1
    AND (m.id IS NOT NULL OR ?4 IS NOT NULL)
    AND (?1 IS NULL OR m.store_id = ?1)
    AND (?2 IS NULL OR m.id = ?2)
    AND (?3 IS NULL OR u.username = ?3 COLLATE NOCASE)
    AND (?4 IS NULL OR u.id = ?4)
  GROUP BY u.id, m.store_id
  ORDER BY ${sqliteOrderableTimestampSql('COALESCE(p.last_rotated_at, p.updated_at)')} DESC, s.name`;

const notFound = (message: string) => new OfflinePasscodeError(message, 'not-found');

/** A device is not sent the hash of somebody who has never signed in on it. */
function checkable(rows: Credential[]): Credential[] {
  const held = rows.filter(({ passcode_hash }) => passcode_hash);
  if (held.length === 0) throw notFound('Sign in here once with a network first.');
  return held;
}

/** Selects the candidates before any hash is compared, so that "not found" reveals nothing about a passcode. */
async function findCredentials(db: LocalDb, query: OfflinePasscodeQuery): Promise<Credential[]> {
  const { storeId, memberId, username, userId, phone } = query;
  // In the order of ?1 to ?4. A given `userId` settles who it is, so the username is left out.
  // Empty texts become null below and do not filter.
  const filter = userId ? [storeId, memberId, null, userId] : [storeId, memberId, username, null];
  const rows = await db.all<Credential>(
    CREDENTIALS,
    filter.map((value) => firstText(value)),
  );
  if (rows.length === 0) {
    throw notFound(
      firstText(username, memberId)
        ? 'No offline passcode found for this user'
        : 'Offline sign-in is not ready on this device yet. Connect to the internet and sign in once to enable offline sign-in.',
    );
  }
  // The phone narrows the rows only when no user is given and it contains digits.
  if (userId || !normalizePhoneDigits(phone)) return checkable(rows);
  const remembered = rows.filter((row) => phonesMatch(row.login_phone, phone));
  // Remembered phones go first. If one user signed in with the number and another just has it in
  // their record, only the former is tried. Records count when nobody has signed in with it.
  const own = remembered.length > 0 ? remembered : rows.filter((row) => phonesMatch(row.phone, phone));
  if (own.length > 0) return checkable(own);
  throw notFound(
    'We could not find offline passcode data for this mobile number. Connect online to sync and try again.',
  );
}

/**
 * A row without an algorithm is taken as sha256. Another one is refused before comparing, since
 * its hash could not be checked here.
 */
function accepts(row: Credential, passcode: string): boolean {
  if ((firstText(row.algorithm)?.toLowerCase() ?? 'sha256') !== 'sha256') {
    console.warn('[offlinePasscode] Unsupported algorithm', row.algorithm);
    return false;
  }
  return matchesHash(row, passcode);
}

/**
 * Also the base that `atOutlet` builds on. The user's own role goes before the one at the outlet;
 * in `member` it is the other way round.
 */
function withoutOutlet(row: Credential): OfflinePasscodeMatch {
  return {
    user: {
      id: row.user_id,
      username: row.username || row.user_id,
      email: row.email || undefined,
      phone: row.phone ?? '',
      first_name: row.first_name,
      last_name: row.last_name,
      role: row.user_role || row.member_role || 'cashier',
    },
    store: null,
    member: null,
    passcode: {
      algorithm: 'sha256',
      version: row.version,
      requires_rotation: isFlagOn(row.requires_rotation),
      last_rotated_at: row.last_rotated_at,
    },
  };
}

async function atOutlet(db: LocalDb, row: Credential): Promise<OfflinePasscodeMatch> {
  const match = withoutOutlet(row);
  // Happens when the query named a user who has no working membership.
  if (row.member_id === null) return match;
  // The outlet may not be stored on this device. The match then goes ahead with its id and default
  // values.
  const stored = await loadSelectedStore(row.store_id, db);
  const { requires_rotation, version, last_rotated_at } = match.passcode;
  return {
    ...match,
    store: {
      ...(stored ?? { id: row.store_id, name: '', currency_code: 'GHS', tax_rate: 0, is_active: true }),
      // `owner_id` grants an owner's rights, so it is never guessed.
      owner_id: stored?.owner_id ?? (row.member_role === 'owner' ? row.user_id : null),
    },
    member: {
      id: row.member_id,
      store_id: row.store_id,
      user_id: row.user_id,
      role: row.member_role || row.user_role || 'cashier',
      permissions: asRecord(row.permissions),
      requires_rotation,
      passcode_version: version,
      last_rotated_at,
    },
  };
}

/**
 * Each choice carries its `memberId`, and a second query with that id narrows the rows to the one
 * picked.
 */
function ambiguous(candidates: Credential[]): OfflinePasscodeError {
  const choices = candidates
    .filter((row) => row.member_id !== null)
    .map((row) => ({
      memberId: row.member_id,
      store: { id: row.store_id, name: row.store_name ?? '' },
      user: { id: row.user_id, username: row.username || row.user_id },
      role: row.member_role,
    }));
  const message = 'This passcode is linked to more than one store. Pick where you want to sign in.';
  return new OfflinePasscodeError(message, 'ambiguous', { choices });
}

export async function matchOfflinePasscode(db: LocalDb, query: OfflinePasscodeQuery): Promise<OfflinePasscodeMatch> {
  // Somebody with two outlets has a row for each with the same hash, so one correct passcode can
  // leave several rows.
  const candidates = (await findCredentials(db, query)).filter((row) => accepts(row, query.passcode));
  const [first, second] = candidates;
  if (!first) throw new OfflinePasscodeError('Incorrect passcode. Please try again.', 'invalid');
  // A single fitting row decides the outlet by itself, for owners and staff alike.
  if (!second) return atOutlet(db, first);

  const onePerson = candidates.every((row) => row.user_id === first.user_id);
  // One such role is enough: an owner of one outlet who is cashier at another counts.
  const runsAnOutlet = candidates.some((row) =>
    ['owner', 'admin'].includes(row.member_role?.trim().toLowerCase() ?? ''),
  );
  // An owner of outlets A and B gets in without an outlet. A cashier at both has to choose, and so
  // do two people who share a passcode, even if one is an owner. A query with `userId` is not
  // asked to choose.
  if (query.userId || (onePerson && runsAnOutlet)) return withoutOutlet(first);
  throw ambiguous(candidates);
}
