import { randomFraction } from '#lib/ids.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#lib/time.ts';
import { customerPhoneKey } from '#lib/trade/people/phone-keys.ts';
import type { OpenCall } from '../core/call.ts';
import type { Cloud, SentCode } from '../core/cloud.ts';
import { invalid, type Refusal, tooSoon } from '../core/refusal.ts';
import { sameSecret } from '../core/signing.ts';
import { deviceIdOf, deviceKeyOf, isSameDevice } from '../devices/admission.ts';
import { userByPhone } from './accounts.ts';
import { hasSignedIn, judgeTry } from './guesses.ts';

export const RESEND_AFTER_MS = MINUTE_MS;
const LONGEST_WAIT_MS = HOUR_MS;
const CODE_LIFE_MS = 5 * MINUTE_MS;
const GUESSES_A_CODE = 10;

/** What a demo sign-up types, on a cloud started for tests. */
const DEMO_CODE = '123456';

/** Whose codes they are. None of another line opens it. */
const SIGN_UP = 'sign-up';
const RESET = 'reset';

export const phoneKey = (phone: string): string => customerPhoneKey(phone) ?? phone;

const codesOf = (cloud: Cloud, phone: string, line?: string): SentCode[] =>
  (cloud.memory.codes.get(phoneKey(phone)) ?? []).filter((sent) => line === undefined || sent.line === line);

function keepCodes(cloud: Cloud, phone: string, line: string, codes: SentCode[]): void {
  const others = codesOf(cloud, phone).filter((sent) => sent.line !== line);
  cloud.memory.codes.set(phoneKey(phone), [...others, ...codes]);
}

export const lastCode = (cloud: Cloud, phone: string, line?: string): SentCode | undefined =>
  codesOf(cloud, phone, line).findLast(({ usedBy }) => !usedBy);

/** No text message leaves a local cloud: its log stands in for the phone. */
function send(call: OpenCall, phone: string, line: string, code: string): void {
  const { cloud } = call;
  const last = lastCode(cloud, phone, line);
  const waitMs = last ? last.sentMs + last.nextAfterMs - cloud.now() : 0;
  if (waitMs > 0) {
    const minutes = Math.ceil(waitMs / MINUTE_MS);
    const wait = minutes > 1 ? `${minutes} minutes` : 'a minute';
    throw tooSoon(`A code was just sent. Wait ${wait} before you ask for another.`, waitMs);
  }
  const isRepeated = line === RESET && last && cloud.now() - last.sentMs < DAY_MS;
  const nextAfterMs = isRepeated ? Math.min(2 * last.nextAfterMs, LONGEST_WAIT_MS) : RESEND_AFTER_MS;
  const sent = { code, line, sentMs: cloud.now(), nextAfterMs, askedBy: deviceIdOf(call), wrongTries: 0 };
  // The one before goes on: somebody else may have asked while it was being typed.
  keepCodes(cloud, phone, line, last ? [last, sent] : [sent]);
  if (!cloud.isForTests) console.info(`[cloud] Text message to ${phone}: your code is ${code}`);
}

const newCode = (): string => String(Math.floor(randomFraction() * 1e6)).padStart(6, '0');

export const sendSignUpCode = (call: OpenCall, phone: string, isDemo = false): void =>
  send(call, phone, SIGN_UP, isDemo && call.cloud.isForTests ? DEMO_CODE : newCode());

function redeem(
  call: OpenCall,
  phone: string,
  line: string,
  judge: (isRight: boolean, wrong: Refusal, live: SentCode[]) => void,
): void {
  const { cloud, body } = call;
  const sent = codesOf(cloud, phone, line);
  const live = sent.filter(({ sentMs }) => cloud.now() - sentMs <= CODE_LIFE_MS);
  const deviceId = deviceIdOf(call);
  const typed = live.find(
    ({ code, usedBy, wrongTries }) =>
      wrongTries < GUESSES_A_CODE && sameSecret(code, String(body.code)) && (!usedBy || isSameDevice(usedBy, deviceId)),
  );
  const hasExpired = sent.length > 0 && live.length === 0;
  const wrong = invalid('code', hasExpired ? 'That code has expired.' : 'That code is not right.');
  judge(typed !== undefined, wrong, live);
  keepCodes(cloud, phone, line, typed && deviceId ? [{ ...typed, usedBy: deviceId }] : []);
}

/** A device that asked for a code has tries of its own, so nobody else can use up those of whoever is signing up. */
export function redeemSignUpCode(call: OpenCall, phone: string): void {
  redeem(call, phone, SIGN_UP, (isRight, wrong, live) => {
    const hasAsked = (deviceId: string) => live.some(({ askedBy }) => isSameDevice(askedBy, deviceId));
    judgeTry(call, `code:${phoneKey(phone)}`, isRight, wrong, hasAsked);
  });
}

/** Where that person has signed in before, codes and tries are that device's own: no stranger uses them up. */
function ownLineOf(call: OpenCall, phone: string): string | null {
  const userId = userByPhone(call.cloud, phone)?.id;
  const deviceId = deviceIdOf(call);
  return userId && deviceId && hasSignedIn(call, userId, deviceId) ? `${RESET} ${deviceKeyOf(deviceId)}` : null;
}

export const sendResetCode = (call: OpenCall, phone: string): void =>
  send(call, phone, ownLineOf(call, phone) ?? RESET, newCode());

/** A stranger can name any device and come from any address, so all others share the guesses at a code. */
function judgeStranger(cloud: Cloud, isRight: boolean, wrong: Refusal, live: SentCode[]): void {
  if (isRight) return;
  for (const code of live) code.wrongTries += 1;
  const last = live.at(-1);
  if (!last || live.some(({ wrongTries }) => wrongTries < GUESSES_A_CODE)) throw wrong;
  const waitMs = Math.max(last.sentMs + last.nextAfterMs - cloud.now(), 0);
  throw tooSoon('Too many wrong tries. Ask for a new code, or use a device on which you have signed in.', waitMs);
}

export function redeemResetCode(call: OpenCall, phone: string): void {
  const own = ownLineOf(call, phone);
  redeem(call, phone, own ?? RESET, (isRight, wrong, live) => {
    if (own) judgeTry(call, `code:${phoneKey(phone)}`, isRight, wrong, () => true);
    else judgeStranger(call.cloud, isRight, wrong, live);
  });
}
