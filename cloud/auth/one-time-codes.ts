import { randomFraction } from '#lib/ids.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { customerPhoneKey } from '#lib/trade/phone-keys.ts';
import type { Cloud } from '../core/cloud.ts';
import { invalid, tooSoon } from '../core/refusal.ts';
import { sameSecret } from '../core/signing.ts';

export const RESEND_AFTER_MS = MINUTE_MS;
const CODE_LIFE_MS = 5 * MINUTE_MS;
const MAX_WRONG_TRIES = 5;

/** What a demo sign-up types, on a cloud started for tests. */
const DEMO_CODE = '123456';

export const phoneKey = (phone: string): string => customerPhoneKey(phone) ?? phone;

export const lastCode = (cloud: Cloud, phone: string) => cloud.memory.codes.get(phoneKey(phone));

/** No text message leaves a local cloud: its log stands in for the phone. */
export function sendCode(cloud: Cloud, phone: string, isDemo = false): void {
  const waitMs = (lastCode(cloud, phone)?.sentMs ?? 0) + RESEND_AFTER_MS - cloud.now();
  if (waitMs > 0) throw tooSoon('A code was just sent. Wait a minute before you ask for another.', waitMs);
  const code = isDemo && cloud.isForTests ? DEMO_CODE : String(Math.floor(randomFraction() * 1e6)).padStart(6, '0');
  cloud.memory.codes.set(phoneKey(phone), { code, sentMs: cloud.now(), wrongTries: 0 });
  if (!cloud.isForTests) console.info(`[cloud] Text message to ${phone}: your code is ${code}`);
}

export function redeemCode(cloud: Cloud, phone: string, code: unknown): void {
  const sent = lastCode(cloud, phone);
  if (sent && (cloud.now() - sent.sentMs > CODE_LIFE_MS || sent.wrongTries >= MAX_WRONG_TRIES)) {
    throw invalid('code', 'That code has expired.');
  }
  if (!sent || !sameSecret(sent.code, String(code))) {
    if (sent) sent.wrongTries += 1;
    throw invalid('code', 'That code is not right.');
  }
  cloud.memory.codes.delete(phoneKey(phone));
}
