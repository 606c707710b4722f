/*
 * Creates users, finds them, and sets and checks their passwords. Each person has a `users` row
 * and an `accounts` row under one id; the second holds the phone key and password hash. A phone
 * lookup goes through the accounts row to the user, so both rows must change together.
 */
import { scryptSync } from 'node:crypto';
import { randomHex } from '#lib/ids.ts';
import { customerPhoneKey } from '#lib/trade/people/phone-keys.ts';
import type { Cloud } from '../core/cloud.ts';
import { slugOf } from '../core/input.ts';
import { create, save } from '../core/rows.ts';
import { sameSecret } from '../core/signing.ts';
import type { Patch, Row } from '../core/tables.ts';

type User = Row<'users'>;

export function userByPhone(cloud: Cloud, phone: string | null): User | undefined {
  const phone_key = customerPhoneKey(phone);
  return phone_key ? cloud.db.get('users', cloud.db.find('accounts', { phone_key })?.id) : undefined;
}

/**
 * `field` goes into the SQL as text, which its two-value type keeps to known columns; `value` is
 * bound.
 */
export const userWith = (cloud: Cloud, field: 'username' | 'email', value: string): User | undefined =>
  cloud.db.first(`SELECT * FROM users WHERE lower(${field}) = lower(?)`, value);

function freeUsername(cloud: Cloud, wanted: string): string {
  let username = wanted;
  // If `ama` and `ama2` are taken, the result is `ama3`.
  for (let suffix = 2; userWith(cloud, 'username', username); suffix += 1) username = `${wanted}${suffix}`;
  return username;
}

type NewUser = Patch<'users'> & { phone: string | null; first_name: string | null; username?: string | null };

/** `made_by`: the business that makes it for somebody of its staff. */
export function createUser(cloud: Cloud, person: NewUser, made_by: string | null = null): User {
  const username = freeUsername(cloud, person.username ?? (slugOf(person.first_name ?? '') || 'user'));
  // Fields in `person` override the defaults before them, while the free username comes last and
  // wins.
  const user = create(cloud, 'users', {
    role: 'owner',
    country_code: 'GH',
    account_kind: 'personal',
    ...person,
    username,
  });
  save(cloud, 'accounts', { id: user.id, phone_key: customerPhoneKey(person.phone), made_by });
  return user;
}

export function setPhone(cloud: Cloud, userId: string, phone: string | null): void {
  save(cloud, 'users', { id: userId, phone });
  save(cloud, 'accounts', { id: userId, phone_key: customerPhoneKey(phone) });
}

/**
 * The salt is stored before the colon so that a later check can repeat the same hash.
 */
const hashPassword = (password: string, salt: string): string =>
  `${salt}:${scryptSync(password, salt, 32).toString('hex')}`;

export function setPassword(cloud: Cloud, userId: string, password: string): void {
  save(cloud, 'accounts', { id: userId, password_hash: hashPassword(password, randomHex(16)) });
}

export function isPassword(cloud: Cloud, userId: string, password: string): boolean {
  const stored = cloud.db.get('accounts', userId)?.password_hash;
  // An account without a password matches nothing. The hex salt has no colon, so the first one
  // ends it.
  return !!stored && sameSecret(stored, hashPassword(password, stored.slice(0, stored.indexOf(':'))));
}
