import { fieldWord } from '#lib/trade/field-words.ts';
import { customerKindOf } from '#lib/trade/people/phone-keys.ts';
import { RUNS_OUTLET } from '#lib/trade/people/rights.ts';
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';
import { firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { withTimesHere } from '../../core/device-clock.ts';
import { saveEdit } from '../../core/edits.ts';
import { missingIn, omit, pick, requireText } from '../../core/input.ts';
import { save, survivorId } from '../../core/rows.ts';
import { enteredColumns } from '../../core/tables.ts';
import { wire } from '../../core/wire.ts';
import {
  CLAIMED,
  type Customer,
  mergeCustomer,
  removeCustomer,
  sameCustomer,
  settleProfile,
  totalsOf,
} from '../../customers/customers.ts';
import { balanceOf } from '../../customers/ledger.ts';
import { can, membershipOf } from '../../members/access.ts';
import { tellOfEarlierPay } from '../../messages/earlier-pay.ts';
import { tellOverruled } from '../../messages/overruled.ts';
import { servedBefore, tellOfOthersCustomer } from '../../messages/taken-orders.ts';
import { chargePaidOrders, paidOrdersOf } from '../../sales/account-debts.ts';
import { claimCustomer } from '../../stores/own-records.ts';
import {
  tellOfGained,
  tellOfJoinedAccounts,
  tellOfOtherAddress,
  tellOfOtherHolder,
  tellOfTakenCustomer,
} from './account-holders.ts';
import { workerOf } from './authors.ts';
import { notKept, tellNotKept } from './later-changes.ts';
import { correctedTime } from './made-at.ts';
import { editOf } from './merging.ts';
import {
  type AuthoredOperation,
  cameBackMerged,
  type EntityHandler,
  isEdit,
  isRemoval,
  ownRow,
  rowIdOf,
  SALE_RIGHTS,
} from './operation.ts';

/** Sales Reps are paid for those whom they bring in. Tills fold every second walk-in customer into the first. */
const ofNobody = (customer: Parameters<typeof isWalkInCustomer>[0]) =>
  isWalkInCustomer(customer) && { created_by: null };

/** Whoever sends a colleague's row from a till that both use may do more than they. */
const mayBoth = ({ actor, worker }: AuthoredOperation, need: Parameters<typeof can>[1]): boolean =>
  can(actor, need) && can(worker, need);

/** What people type. Figures, book and profile are the cloud's. Nobody sees a customer who is switched off, as after a deletion. */
function typedFields(authored: AuthoredOperation): JsonRecord {
  const { payload } = authored;
  const isSwitchedOff = payload.is_active !== undefined && !isFlagOn(payload.is_active);
  const typed = pick(payload, enteredColumns('customers'));
  return {
    ...(isSwitchedOff && !mayBoth(authored, 'customers:delete') ? omit(typed, ['is_active']) : typed),
    ...(payload.kind === 'business' && { party_type: 'business' }),
  };
}

const TERMS = ['credit_limit_cents', 'payment_terms_days'] as const;

/** What the row says of the business behind the customer. How much it may owe is for those who run the outlet to say. */
const profileFields = (authored: AuthoredOperation): JsonRecord =>
  mayBoth(authored, RUNS_OUTLET) ? authored.payload : omit(authored.payload, TERMS);

const customerEdit = (authored: AuthoredOperation, customer: Customer) =>
  editOf(authored, 'customers', customer, typedFields(authored));

function answer({ cloud }: AuthoredOperation, sentId: string): JsonRecord {
  const id = survivorId(cloud, 'customers', sentId);
  return { row: wire(cloud.db, 'customers', { id }), ...(id !== sentId && { code: 'CUSTOMER_MERGED', winner_id: id }) };
}

/** The Sales Rep in whose book they are, or were when the till recorded them. Each enters into their own. */
function ownerOf({ cloud, actor, worker, payload }: AuthoredOperation, id: string): string | null {
  const said = firstText(payload.primary_owner_id);
  const entered = said && worker.member.role === 'agent' ? worker.userId : said;
  const ownerId = firstText(cloud.db.get('customers', id)?.primary_owner_id, entered);
  return ownerId && membershipOf(cloud, actor.store.id, ownerId) ? ownerId : null;
}

/** They are one by their phone and kind, and in use if either was. */
const SAME_IN_TWINS = ['phone', 'party_type', 'is_active'];

/** Who has brought them in, and when. */
type Entry = Pick<Customer, 'created_at' | 'created_by' | 'primary_owner_id'>;

/**
 * The winner keeps what it has, and gains what only the other knew. Whoever made the two one hears what was not kept.
 * `loser` is the other as it stands, if the cloud has it, and `entry` what is said of one that comes only now.
 */
function foldInto(
  authored: AuthoredOperation,
  loserId: string,
  winner: Customer,
  loser?: Customer,
  entry: Entry | undefined = loser,
): void {
  const { cloud, actor } = authored;
  const isNews = survivorId(cloud, 'customers', loserId) !== winner.id;
  const typed = { ...(loser && pick(loser, enteredColumns('customers'))), ...typedFields(authored) };
  const loserTerms = loser && cloud.db.get('customer_profiles', loser.profile_id);
  const typedTerms = {
    ...(loserTerms && pick(loserTerms, enteredColumns('customer_profiles'))),
    ...profileFields(authored),
  };
  // Somebody who was switched off and is added anew is a customer again.
  const isGained = (field: string, value: unknown) =>
    field === 'is_active' ? isNews && isFlagOn(value) : winner[field as keyof Customer] === null;
  const gained = Object.entries(typed).filter(([field, value]) => isGained(field, value));
  const terms = cloud.db.get('customer_profiles', winner.profile_id);
  if (isNews && !winner.is_default)
    tellNotKept(authored, winner, [
      ...notKept('customers', winner, omit(typed, SAME_IN_TWINS)),
      ...notKept('customer_profiles', terms, typedTerms),
    ]);
  const found = Object.fromEntries(gained);
  if (mayBoth(authored, 'customers:update')) tellOfOtherAddress(authored, winner, { ...winner, ...found });
  else if (!winner.is_default) tellOfGained(authored, winner, found);
  const saved = saveEdit(cloud, 'customers', winner, found);
  // A colleague's customer would else be had by entering them anew, and giving the old entry the new number.
  const isOlder = isNews && !saved.is_default && entry !== undefined && entry.created_at < saved.created_at;
  const first = isOlder ? entry : saved;
  // Whoever runs the outlet has given them to somebody since.
  const changes = cloud.db.where('customer_owner_history', { customer_id: saved.id });
  const wasGiven = changes.some(({ reason }) => reason !== CLAIMED);
  const owner = (wasGiven ? null : first.primary_owner_id) ?? saved.primary_owner_id;
  const change = {
    ...pick(first, ['created_at', 'created_by']),
    id: saved.id,
    // Whoever recruited them on the road goes on seeing what they owe.
    primary_owner_id: isNews && !saved.is_default ? (owner ?? ownerOf(authored, loserId)) : undefined,
    profile_id: settleProfile(cloud, actor.store.merchant_id, saved, missingIn(terms, typedTerms)),
  };
  const joined = save(cloud, 'customers', change, { isBackdated: isOlder });
  // They were brought in once.
  if (isOlder && loser)
    save(cloud, 'customers', { ...pick(saved, ['created_at', 'created_by']), id: loserId }, { isBackdated: true });
  if (isNews && loser) {
    tellOfJoinedAccounts(authored, loser, winner);
    tellOfTakenCustomer(authored, [loser, winner], joined);
  } else if (isOlder) tellOfTakenCustomer(authored, [winner], joined);
  if (isNews) mergeCustomer(cloud, loserId, winner.id);
}

function twinOf({ cloud, actor }: AuthoredOperation, id: string, fields: JsonRecord): Customer | undefined {
  if (isFlagOn(fields.is_default))
    return cloud.db.find('customers', { store_id: actor.store.id, is_default: 1, deleted_at: null });
  return sameCustomer(cloud, actor.store.id, fields.phone, customerKindOf(fields.party_type), id);
}

function add(authored: AuthoredOperation, id: string): void {
  const { cloud, actor, payload } = authored;
  claimCustomer(cloud, { id, store_id: actor.store.id });
  const { created_at } = withTimesHere(authored, payload, ['created_at']);
  const fields = {
    ...typedFields(authored),
    ...pick(payload, ['is_default', 'is_demo']),
    created_at,
    name: requireText(payload, 'name'),
  };
  const twin = twinOf(authored, id, fields);
  const paidOrders = paidOrdersOf(cloud, id);
  if (twin) {
    const served = servedBefore(cloud, id);
    const newcomer = { ...twin, id, name: fields.name, credit_balance_cents: balanceOf(cloud, id) };
    // Sales on account may have come first, and what is owed for them is taken out of the other's store credit.
    if (newcomer.credit_balance_cents * twin.credit_balance_cents < 0) tellOfJoinedAccounts(authored, newcomer, twin);
    // Who was without a network has brought them in before others did.
    foldInto(authored, id, twin, undefined, {
      created_at: correctedTime(authored, null, payload.created_at) ?? firstText(created_at) ?? cloud.nowIso(),
      created_by: workerOf(authored, payload.created_by),
      primary_owner_id: ownerOf(authored, id),
    });
    chargePaidOrders(cloud, paidOrders);
    for (const each of served) tellOfOthersCustomer(cloud, each);
    return;
  }
  const givenTerms = Object.fromEntries(Object.entries(profileFields(authored)).filter(([, value]) => value !== null));
  const entered = save(cloud, 'customers', {
    ...fields,
    // Sales and ledger rows may have arrived before their customer.
    ...totalsOf(cloud, id),
    id,
    store_id: actor.store.id,
    created_by: workerOf(authored, payload.created_by),
    ...ofNobody(fields),
    primary_owner_id: ownerOf(authored, id),
    profile_id: settleProfile(cloud, actor.store.merchant_id, fields, givenTerms),
  });
  chargePaidOrders(cloud, paidOrders);
  const inWords = () => `new customer ${fields.name}`;
  const madeBy = entered.created_by;
  tellOfEarlierPay(cloud, authored.worker, { paidBy: 'customer', id, time: firstText(created_at), inWords, madeBy });
}

/** Their till goes back to the terms that stand, and they read so: it still took them for somebody who may set them. */
function keepTerms(authored: AuthoredOperation, { name, profile_id }: Customer): void {
  const { cloud, actor, worker, payload } = authored;
  const terms = cloud.db.get('customer_profiles', profile_id);
  const isKept = (field: (typeof TERMS)[number]) => field in payload && payload[field] !== terms?.[field];
  const kept = TERMS.filter(isKept);
  if (!terms || kept.length === 0 || !isEdit(authored) || mayBoth(authored, RUNS_OUTLET)) return;
  cloud.noteChange({ table: 'customer_profiles', operation: 'update', row: terms });
  tellOverruled(cloud, actor.store.id, {
    loser: worker.userId,
    winner: null,
    subject: `${name}: your change does not count`,
    body: `You changed the ${kept.map(fieldWord).join(' and the ')}. Only those who run the outlet may do that, so it stays as it was.`,
  });
}

function edit(authored: AuthoredOperation, customer: Customer): void {
  const { cloud, actor } = authored;
  keepTerms(authored, customer);
  const { changes } = customerEdit(authored, customer);
  // A deletion and its end say themselves whether the customer is active, and the walk-in always is.
  if (customer.deleted_at || customer.is_default) delete changes.is_active;
  // Nobody asks a walk-in for what they owe, nor is anybody paid for bringing one in.
  const isOthers = ![null, authored.worker.userId].includes(customer.created_by);
  const isKnown = () => isOthers || cloud.db.find('credit_transactions', { customer_id: customer.id });
  if (isWalkInCustomer({ name: changes.name }) && !isWalkInCustomer(customer) && isKnown()) delete changes.name;
  const edited = { ...customer, ...changes };
  // Whoever has a name from now on has an account, and what they had paid would be store credit there.
  const paidOrders = isWalkInCustomer(customer) && !isWalkInCustomer(edited) ? paidOrdersOf(cloud, customer.id) : [];
  const mayMerge = !customer.is_default && !customer.deleted_at && ('phone' in changes || 'party_type' in changes);
  const twin = mayMerge && twinOf(authored, customer.id, edited);
  if (twin) foldInto(authored, customer.id, twin, customer);
  else {
    tellOfOtherHolder(authored, customer, edited);
    tellOfOtherAddress(authored, customer, edited);
    saveEdit(cloud, 'customers', customer, {
      ...changes,
      ...ofNobody(edited),
      profile_id: settleProfile(cloud, actor.store.merchant_id, edited, profileFields(authored)),
    });
  }
  chargePaidOrders(cloud, paidOrders);
}

/** A till folds its second walk-in customer, which the cloud may never have seen, into the one that stays. */
const foldsWalkIn = ({ payload }: AuthoredOperation, customer: Customer | undefined): boolean =>
  firstText(payload.merge_into_customer_id) !== null &&
  (!customer || customer.is_default === 1 || (isWalkInCustomer(customer) && customer.credit_balance_cents === 0));

function foldWalkIn(authored: AuthoredOperation, id: string, customer: Customer | undefined): boolean {
  if (!foldsWalkIn(authored, customer)) return false;
  const winner = ownRow(
    authored,
    'customers',
    survivorId(authored.cloud, 'customers', firstText(authored.payload.merge_into_customer_id)),
  );
  if (!winner?.is_default || winner.deleted_at) return false;
  if (!customer) claimCustomer(authored.cloud, { id, store_id: winner.store_id });
  if (winner.id !== id) mergeCustomer(authored.cloud, id, winner.id);
  return true;
}

export const customers: EntityHandler = {
  right(authored) {
    const customer = ownRow(authored, 'customers', survivorId(authored.cloud, 'customers', rowIdOf(authored)));
    if (isRemoval(authored) && !foldsWalkIn(authored, customer)) return ['delete customers', 'customers:delete'];
    // A sale brings its new customer along, and an older till's payment the customer's row as it stands.
    const isChange =
      customer && authored.kind !== 'create' && Object.keys(customerEdit(authored, customer).changes).length > 0;
    return isChange ? ['change customers', 'customers:update'] : ['add customers', 'customers:create', ...SALE_RIGHTS];
  },

  conflict(authored) {
    const customer = ownRow(authored, 'customers', rowIdOf(authored));
    if (
      !customer ||
      customer.deleted_at ||
      authored.kind === 'create' ||
      isRemoval(authored) ||
      cameBackMerged(authored)
    )
      return null;
    const { changes, changedElsewhere } = customerEdit(authored, customer);
    const clashes = changedElsewhere.filter(
      (field) => field in changes && changes[field] !== customer[field as keyof Customer],
    );
    if (clashes.length === 0) return null;
    return {
      server: wire(authored.cloud.db, 'customers', customer),
      message: `Changed on another device: ${clashes.join(', ')}.`,
    };
  },

  apply(authored) {
    const { cloud } = authored;
    const id = rowIdOf(authored);
    const customer = ownRow(authored, 'customers', survivorId(cloud, 'customers', id));

    // An edit of an entry that was merged away is one of the customer who stays.
    if (customer && customer.id !== id && (isRemoval(authored) || !isEdit(authored))) {
      if (!isRemoval(authored) && !customer.deleted_at) foldInto(authored, id, customer);
    } else if (isRemoval(authored)) {
      if (foldWalkIn(authored, id, customer)) return answer(authored, id);
      // A sample walk-in that became the outlet's own stays.
      if (!customer || (customer.is_demo && customer.is_default)) return undefined;
      removeCustomer(cloud, customer);
    } else if (!customer) {
      add(authored, id);
    } else if (authored.kind !== 'create') {
      // Also of a deleted customer, whom a late debt may bring back.
      edit(authored, customer);
    }
    return answer(authored, id);
  },
};
