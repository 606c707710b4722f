import { randomFraction } from '#lib/ids.ts';
import { MINUTE_MS } from '#lib/time.ts';
import { customerPhoneKey } from '#lib/trade/people/phone-keys.ts';
import type { OpenCall } from '../core/call.ts';
import type { Cloud, SentCode } from '../core/cloud.ts';
import { invalid, tooSoon } from '../core/refusal.ts';
import { sameSecret } from '../core/signing.ts';
import { deviceIdOf, isSameDevice } from '../devices/admission.ts';
import { judgeTry } from './guesses.ts';

export const RESEND_AFTER_MS = MINUTE_MS;
const CODE_LIFE_MS = 5 * MINUTE_MS;

/** What a demo sign-up types, on a cloud started for tests. */
const DEMO_CODE = '123456';

export const phoneKey = (phone: string): string => customerPhoneKey(phone) ?? phone;

const codesOf = (cloud: Cloud, phone: string): SentCode[] => cloud.memory.codes.get(phoneKey(phone)) ?? [];

export const lastCode = (cloud: Cloud, phone: string): SentCode | undefined =>
  codesOf(cloud, phone).findLast(({ usedBy }) => !usedBy);

/** No text message leaves a local cloud: its log stands in for the phone. */
export function sendCode(call: OpenCall, phone: string, isDemo = false): void {
  const { cloud } = call;
  const last = lastCode(cloud, phone);
  const waitMs = (last?.sentMs ?? 0) + RESEND_AFTER_MS - cloud.now();
  if (waitMs > 0) throw tooSoon('A code was just sent. Wait a minute before you ask for another.', waitMs);
  const code = isDemo && cloud.isForTests ? DEMO_CODE : String(Math.floor(randomFraction() * 1e6)).padStart(6, '0');
  const sent = { code, sentMs: cloud.now(), askedBy: deviceIdOf(call) };
  // The one before goes on: somebody else may have asked while it was being typed.
  cloud.memory.codes.set(phoneKey(phone), last ? [last, sent] : [sent]);
  if (!cloud.isForTests) console.info(`[cloud] Text message to ${phone}: your code is ${code}`);
}

/** A device that asked for a code has tries of its own, so nobody else can use up those of whoever is signing up. */
export function redeemCode(call: OpenCall, phone: string, code: unknown): void {
  const { cloud } = call;
  const sent = codesOf(cloud, phone);
  const live = sent.filter(({ sentMs }) => cloud.now() - sentMs <= CODE_LIFE_MS);
  const deviceId = deviceIdOf(call);
  const typed = live.find(
    (each) => sameSecret(each.code, String(code)) && (!each.usedBy || isSameDevice(each.usedBy, deviceId)),
  );
  const hasExpired = sent.length > 0 && live.length === 0;
  const wrong = invalid('code', hasExpired ? 'That code has expired.' : 'That code is not right.');
  const hasAsked = (deviceId: string) => live.some(({ askedBy }) => isSameDevice(askedBy, deviceId));
  judgeTry(call, `code:${phoneKey(phone)}`, typed !== undefined, wrong, hasAsked);
  cloud.memory.codes.set(phoneKey(phone), typed && deviceId ? [{ ...typed, usedBy: deviceId }] : []);
}
