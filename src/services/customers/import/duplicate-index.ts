// Looking a row up among thousands by phone, e-mail or name.
import type { PhoneColumn } from '#db/schema/customer-phones.ts';
import { customerPhoneKey } from '#lib/trade/people/phone-keys.ts';
import { statusWord } from '#lib/values.ts';
import { shortenedForms } from './phone.ts';

type Text = string | null | undefined;

export interface IndexedCustomer extends Partial<Record<PhoneColumn, Text>> {
  name: string;
  email?: Text;
  town?: Text;
  address?: Text;
  party_type?: Text;
  /** Of a customer of the outlet. */
  id?: string;
  isSwitchedOff?: number;
  /** Of an earlier row of the file. */
  row?: number;
}

export type MatchSource = 'existing' | 'file';

export interface DuplicateHit {
  kind: 'phone' | 'email' | 'name_no_contact' | 'similar_name';
  candidate: IndexedCustomer;
}

/** Without case, accents or punctuation: "Efua's Chop-Bar" is "efuas chop bar". */
export const nameMatchKey = (name: Text): string =>
  statusWord(name)
    .normalize('NFKD')
    .replace(/[\p{M}'’]/gu, '')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/** Not "Walk-in Customer": every export holds that row, and the outlet has its own. */
const GENERIC_NAMES = ['', 'customer', 'unknown', 'unknown customer', 'walk in', 'cash', 'n a'];

const locationKey = ({ town, address }: IndexedCustomer): string => `${nameMatchKey(town)}|${nameMatchKey(address)}`;

export class CustomerDuplicateIndex {
  readonly #country: Text;
  readonly #byPhone = new Map<string, IndexedCustomer>();
  readonly #byEmail = new Map<string, IndexedCustomer>();
  readonly #byShortenedPhone = new Map<string, IndexedCustomer>();
  // Each name keeps only its firsts, so that a file with one name 20,000 times is as quick as any other.
  readonly #byName = new Map<string, { first: IndexedCustomer; bareAt: Map<string, IndexedCustomer> }>();

  constructor(country?: Text) {
    this.#country = country;
  }

  #phoneKey = (phone: Text): string => customerPhoneKey(phone, this.#country) ?? '';
  #isBare = ({ phone, email }: IndexedCustomer): boolean => !this.#phoneKey(phone) && !statusWord(email);

  /** A person and a business may share a phone. */
  #kindKey = (phone: Text, partyType: Text): string => {
    const key = this.#phoneKey(phone);
    return key && partyType === 'business' ? `business ${key}` : key;
  };

  /** Two rows of a file may name one number, such as that of a wife. Who is there already is found by all of theirs. */
  add(customer: IndexedCustomer, phones: readonly PhoneColumn[] = ['phone']): void {
    const keepFirst = (map: Map<string, IndexedCustomer>, key: string) => {
      if (key && !map.has(key)) map.set(key, customer);
    };
    for (const column of phones) keepFirst(this.#byPhone, this.#kindKey(customer[column], customer.party_type));
    keepFirst(this.#byEmail, statusWord(customer.email));
    const name = nameMatchKey(customer.name);
    for (const shortened of shortenedForms(customer.phone ?? ''))
      keepFirst(this.#byShortenedPhone, `${name} ${shortened}`);
    if (GENERIC_NAMES.includes(name)) return;
    const namesakes = this.#byName.get(name) ?? { first: customer, bareAt: new Map() };
    this.#byName.set(name, namesakes);
    if (this.#isBare(customer)) keepFirst(namesakes.bareAt, locationKey(customer));
  }

  findPhone = (phone: Text, partyType?: Text) => this.#byPhone.get(this.#kindKey(phone, partyType));

  /** By their name and what a spreadsheet has left of their phone. */
  findShortenedPhone = (name: Text, cell: string) =>
    this.#byShortenedPhone.get(`${nameMatchKey(name)} ${cell.replace(/\s/g, '').replace(',', '.').toLowerCase()}`);

  findEmail = (email: Text) => this.#byEmail.get(statusWord(email));

  findBareAtLocation = (customer: IndexedCustomer) =>
    this.#byName.get(nameMatchKey(customer.name))?.bareAt.get(locationKey(customer));

  find(customer: IndexedCustomer): DuplicateHit | undefined {
    const namesakes = this.#byName.get(nameMatchKey(customer.name));
    const candidates: [DuplicateHit['kind'], IndexedCustomer | undefined][] = [
      ['phone', this.findPhone(customer.phone, customer.party_type)],
      ['email', this.findEmail(customer.email)],
      ['name_no_contact', this.#isBare(customer) ? namesakes?.bareAt.values().next().value : undefined],
      ['similar_name', namesakes?.first],
    ];
    return candidates.flatMap(([kind, candidate]) => (candidate ? { kind, candidate } : []))[0];
  }
}

export const whoIs = ({ name, row, isSwitchedOff }: IndexedCustomer, source: MatchSource): string =>
  source === 'existing'
    ? `existing customer "${name}"${isSwitchedOff ? ' (switched off)' : ''}`
    : `row ${row} "${name}"`;

export function describeDuplicate({ kind, candidate }: DuplicateHit, source: MatchSource): string {
  const party = whoIs(candidate, source) + (source === 'file' ? ' in this file' : '');
  return {
    phone: `Phone already used by ${party}.`,
    email: `Email already used by ${party}.`,
    name_no_contact: `Same name as ${party}, and neither has a phone or email. Check it is not the same shop.`,
    similar_name: `Possible duplicate: same name as ${party}. Different contact details — check it is not the same person.`,
  }[kind];
}
