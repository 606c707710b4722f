// What is typed into the field plan.
import { plainAmount } from '#lib/money.ts';
import { readMoney, readNumber, type TypedNumber } from '#lib/typed-number.ts';

/** Null is an empty field. */
type Parsed<Value> = Value | null | 'invalid';

const digitsOf = (text: string) => text.replace(/\D/g, '');

/**
 * Runs on unfinished text, so it may return half a time. '0930' becomes '09:30', '9' becomes '09',
 * and '1' stays as it is because a second digit may follow.
 */
export function maskPlannedTimeInput(text: string): string {
  const [before = '', ...after] = text.split(':').map(digitsOf);
  const hasColon = after.length > 0;
  let hours = before.slice(0, 2);
  let minutes = hasColon ? after.join('').slice(0, 2) : before.slice(2, 4);
  // Clamped rather than refused: '930' is cut into hours '93' and minutes '0', and comes out as
  // '23:0'.
  if (Number(hours) > 23) hours = '23';
  if (hours.length === 1 && (Number(hours) > 2 || minutes)) hours = `0${hours}`;
  // A first minute digit above 5 is lowered to 5, so '75' becomes '55'.
  minutes = minutes.replace(/^[6-9]/, '5');
  return minutes || hasColon ? `${hours}:${minutes}` : hours;
}

const parsed = ({ value, refusal }: TypedNumber): Parsed<number> => (refusal ? 'invalid' : value);

export const parseGoalInput = (text: string): Parsed<number> => parsed(readNumber(text));

/**
 * Adds the upper bound alone: 100 passes, 101 is 'invalid', and null for an empty field passes
 * through.
 */
export function parsePctGoalInput(text: string): Parsed<number> {
  const goal = parseGoalInput(text);
  return typeof goal === 'number' && goal > 100 ? 'invalid' : goal;
}

/** In cents. */
export const parseMoneyGoalInput = (text: string): Parsed<number> => parsed(readMoney(text));

/**
 * Stricter than the mask: both parts need two digits, so '9:30' is 'invalid' and '09:30' is kept.
 */
export function parsePlannedTimeInput(text: string): Parsed<string> {
  const time = text.trim();
  if (!time) return null;
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(time) ? time : 'invalid';
}

/**
 * Zero is an amount and is written out; null and undefined alone give an empty field.
 */
export const centsToMajorInput = (cents: number | null | undefined): string =>
  cents == null ? '' : plainAmount(cents).replace(/\.00$/, '');
