import { createHmac, hash, timingSafeEqual } from 'node:crypto';
import { seededUuid } from '#lib/seeded-ids.ts';
import { narrowed } from '#lib/trade/people/queued-proof.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from './cloud.ts';

/** A token made for one purpose is worthless for any other. */
type Purpose =
  | 'access'
  | 'refresh'
  | 'author'
  | 'phone'
  | 'passcode-reset'
  | 'upload'
  | 'paper'
  | 'reclaim'
  | 'wallet'
  | 'export'
  | 'charge'
  | 'settle-cash'
  | 'feed-mark';

const encode = (value: object): string => Buffer.from(JSON.stringify(value)).toString('base64url');

const HEADER = encode({ alg: 'HS256', typ: 'JWT' });

/** SHA-256 by Node's own, for it runs over every upload and over whole catalogs. */
export const digest = (text: string): string => hash('sha256', text);

export const sameSecret = (a: string, b: string): boolean =>
  timingSafeEqual(Buffer.from(digest(a)), Buffer.from(digest(b)));

export const signature = (cloud: Cloud, purpose: Purpose, text: string): string =>
  createHmac('sha256', `${cloud.secret}:${purpose}`).update(text).digest('base64url');

/** The id of what only the cloud writes. Nobody can work it out, and have something else stand there first. */
export const cloudId = (cloud: Cloud, kind: string, of: string): string => seededUuid(`${kind}:${cloud.secret}:${of}`);

/** A JWT; without `expiresMs` it holds for ever. */
export function signToken(cloud: Cloud, purpose: Purpose, claims: JsonRecord, expiresMs?: number): string {
  const content = `${HEADER}.${encode({ ...claims, exp: expiresMs && Math.floor(expiresMs / 1000) })}`;
  return `${content}.${signature(cloud, purpose, content)}`;
}

export const hasExpired = ({ exp }: JsonRecord, atMs: number): boolean => typeof exp === 'number' && exp * 1000 <= atMs;

/** The claims of a token that is genuine and has not expired, or had not at the time `atMs`. */
export function readToken(
  cloud: Cloud,
  purpose: Purpose,
  token: unknown,
  atMs: number = cloud.now(),
): JsonRecord | null {
  const [header, body, given] = typeof token === 'string' ? token.split('.') : [];
  if (!body || !given || !sameSecret(given, signature(cloud, purpose, `${header}.${body}`))) return null;
  const claims = asRecord(Buffer.from(body, 'base64url').toString());
  return hasExpired(claims, atMs) ? null : claims;
}

export const narrowToken = (token: string, thing: string): string => narrowed(token, thing, digest);

/** What a narrowed token was made of. */
export function wholeToken(cloud: Cloud, purpose: Purpose, token: string): string {
  const content = token.slice(0, token.lastIndexOf('.'));
  return `${content}.${signature(cloud, purpose, content)}`;
}

/** The claims of a token that was narrowed to this thing, also once it has expired. */
export function readNarrowed(cloud: Cloud, purpose: Purpose, token: string, thing: string): JsonRecord | null {
  const whole = wholeToken(cloud, purpose, token);
  return sameSecret(token, narrowToken(whole, thing)) ? readToken(cloud, purpose, whole, 0) : null;
}
