/*
 * Compares the copy of a customer on this device with the one saved online, and puts what differs
 * into words for a shop owner. The exported function runs one comparison per field, drops those
 * that came out null and builds the headline from the words of the rest, so headline and details
 * agree. Either side may be null, which the helpers read through optional chaining. Nothing is
 * stored or changed here.
 */
import { firstNumber, firstText } from '#lib/values.ts';
import type { CustomerText } from '#services/customers/customer-texts.ts';
import { bothDiffer, type Difference, moneyText, nameOf, oneMayLack, type Side } from './sides.ts';

/**
 * The order of the keys is the order in which these fields are told, in the details and in the
 * headline.
 */
const TEXT_FIELDS: Record<CustomerText | 'phone', string> = {
  phone: 'phone number',
  email: 'email',
  address: 'address',
  town: 'town',
  notes: 'notes',
};

/** About 20 metres. */
const SAME_PLACE_DEGREES = 0.0002;

const REMOVED_HERE = 'This phone removed this customer.';

/**
 * The word “None” stands in for a missing text only when both records exist. With the town “Tafo”
 * here and none online, local is “Tafo” and saved is “None”, so a choice can show both.
 */
function compareText(field: string, word: string, here: Side, online: Side): Difference | null {
  const [local, saved] = [firstText(here?.[field]), firstText(online?.[field])];
  const quote = (text: string | null) => text && `“${text}”`;
  const lack = here && online && oneMayLack(word, quote(local), quote(saved));
  return lack ? { ...lack, local: local ?? 'None', saved: saved ?? 'None' } : bothDiffer(word, local, saved, true);
}

/**
 * Half a position is none, and neither is 0, 0. A single zero is kept: latitude 5.6 with longitude
 * 0 is a place.
 */
function placeOf(side: Side) {
  const [latitude, longitude] = [firstNumber(side?.latitude), firstNumber(side?.longitude)];
  return latitude === null || longitude === null || (latitude === 0 && longitude === 0)
    ? null
    : { latitude, longitude };
}

function comparePlace(here: Side, online: Side): string | null {
  const [local, saved] = [placeOf(here), placeOf(online)];
  if (local && saved) {
    // The larger of the two offsets decides, not a true distance. Latitude 6.0003 against 6
    // differs, 6.0001 against 6 does not.
    const apart = Math.max(Math.abs(local.latitude - saved.latitude), Math.abs(local.longitude - saved.longitude));
    return apart > SAME_PLACE_DEGREES ? 'On this phone the shop location is different from the saved one.' : null;
  }
  if (local && online) return 'This phone saved a shop location. The saved version has none.';
  return saved && here ? 'The saved version has a shop location. This phone cleared it.' : null;
}

/**
 * A payload that leaves out is_active does not count as removed: only 0, false and '0' do, or a
 * deleted_at.
 */
const isRemoved = (side: Side) => Boolean(side?.deleted_at) || [0, false, '0'].some((off) => off === side?.is_active);

function compareStatus(here: Side, online: Side): string | null {
  if (!here || !online || isRemoved(here) === isRemoved(online)) return null;
  return isRemoved(here)
    ? `${REMOVED_HERE} The saved version is still active.`
    : 'This phone still has this customer. The saved version removed them.';
}

/**
 * Removal hides all other changes. The operation is asked only when no field differs.
 */
function headlineOf(words: string[], operation: string, here: Side, online: Side): string | null {
  if (words.includes('status')) return isRemoved(here) ? REMOVED_HERE : 'The saved version removed this customer.';
  const fields = words.map((word) => `the ${word}`);
  if (fields.length > 0) return `This phone changed ${new Intl.ListFormat('en-US').format(fields)}.`;
  if (operation === 'create') return 'This phone added this customer.';
  if (operation === 'delete' || isRemoved(here)) return REMOVED_HERE;
  return here || online ? 'This phone changed this customer.' : null;
}

/**
 * isSpecific tells the caller that the headline says more than its general fallback.
 */
export function compareCustomer(operation: string, here: Side, online: Side, currency: string) {
  const told = (word: string, sentence: string | null): Difference | null => (sentence ? { word, sentence } : null);
  const differences = [
    bothDiffer('name', nameOf(here), nameOf(online), true),
    ...Object.entries(TEXT_FIELDS).map(([field, word]) => compareText(field, word, here, online)),
    bothDiffer(
      'credit',
      moneyText(here?.credit_balance_cents, currency),
      moneyText(online?.credit_balance_cents, currency),
    ),
    told('shop location', comparePlace(here, online)),
    told('status', compareStatus(here, online)),
  ].filter((difference) => difference !== null);
  const words = differences.map(({ word }) => word);
  return {
    differences,
    headline: headlineOf(words, operation, here, online),
    isSpecific: words.length > 0 || operation === 'create' || operation === 'delete' || isRemoved(here),
    subtitle: firstText(here?.phone, online?.phone, here?.town, online?.town),
  };
}
