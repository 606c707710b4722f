// What is typed into the field plan: a mask runs at every key, a parser when it is saved.
import { dollarsToCents } from '#lib/money.ts';

/** Null is an empty field. */
type Parsed<Value> = Value | null | 'invalid';

const digitsOf = (text: string) => text.replace(/\D/g, '');

const bare = (text: string) => text.replaceAll(',', '').trim();

/** Leaves the point for the parser to refuse: without it, 2.5 cartons would become 25. */
export const maskIntegerGoalInput = (text: string): string => text.replace(/[^\d.]/g, '');

export function maskMoneyGoalInput(text: string): string {
  const [whole = '', ...rest] = text.split('.').map(digitsOf);
  return rest.length === 0 ? whole : `${whole || '0'}.${rest.join('').slice(0, 2)}`;
}

export function maskPlannedTimeInput(text: string): string {
  const [before = '', ...after] = text.split(':').map(digitsOf);
  const hasColon = after.length > 0;
  let hours = before.slice(0, 2);
  let minutes = hasColon ? after.join('').slice(0, 2) : before.slice(2, 4);
  if (Number(hours) > 23) hours = '23';
  if (hours.length === 1 && (Number(hours) > 2 || minutes)) hours = `0${hours}`;
  minutes = minutes.replace(/^[6-9]/, '5');
  return minutes || hasColon ? `${hours}:${minutes}` : hours;
}

export function parseGoalInput(text: string): Parsed<number> {
  if (!bare(text)) return null;
  return /^\d+$/.test(bare(text)) ? Number(bare(text)) : 'invalid';
}

export function parsePctGoalInput(text: string): Parsed<number> {
  const goal = parseGoalInput(text);
  return typeof goal === 'number' && goal > 100 ? 'invalid' : goal;
}

/** In cents. */
export function parseMoneyGoalInput(text: string): Parsed<number> {
  const amount = bare(text).replace(/\.$/, '');
  if (!amount) return null;
  return /^\d+(\.\d{1,2})?$/.test(amount) ? dollarsToCents(Number(amount)) : 'invalid';
}

export function parsePlannedTimeInput(text: string): Parsed<string> {
  if (!bare(text)) return null;
  return /^([01]\d|2[0-3]):[0-5]\d$/.test(bare(text)) ? bare(text) : 'invalid';
}

export const centsToMajorInput = (cents: number | null | undefined): string =>
  cents == null ? '' : (cents / 100).toFixed(2).replace(/\.00$/, '');
