// Which money on a customer's account has paid which sale, and for how long. That comes out of going through the account from
// its beginning, so an answer about the past stays as it was, whatever happens later. `paid_sales` keeps it.
import { clamp, sumBy } from '../../values.ts';
import { VOIDED } from '../orders/called-off.ts';
import { isBeyondSale, isCausedBy } from './ledger-cause.ts';
import { voidReversalIdForSale } from './ledger-ids.ts';
import { clearingSql, VOID_PARTS } from './ledger-rows.ts';
import { CLEARS_LATER, PAYMENT_ENTRIES } from './payment-methods.ts';

/** What is known of a customer's account. The last three are lists in JSON. */
export interface AccountRow {
  customerId: string;
  storeId: string;
  /** Null for a customer whom nobody knows any more. */
  balanceCents: number | null;
  entries: string;
  shares: string;
  /** Ids of sales. */
  voided: string;
}

const detailOf = (name: string): string => `entry.cheque_details ->> '$.${name}'`;

/** Over a ledger row `entry`: when its money came in. Two tills may settle a cheque differently. */
export const CAME_IN_AT = `iif(entry.type IN ${CLEARS_LATER.list}, CASE ${clearingSql('entry')}
  WHEN 'cleared' THEN COALESCE(${detailOf('cleared_at')}, entry.created_at)
  WHEN 'bounced' THEN ${detailOf('cleared_at')} END, entry.created_at)`;

/** Tills write a cheque a moment after the debt of the sale that it came with. */
const WAITS_FROM = `iif(entry.type IN ${CLEARS_LATER.list},
  strftime('%Y-%m-%dT%H:%M:%fZ', entry.created_at, '-1 minute'), NULL)`;

/** Money is split by whoever takes it, as it comes in. What it has paid by then stays, whatever somebody says of it later. */
const SPLIT_AT_ONCE = `(share.created_at <= strftime('%Y-%m-%dT%H:%M:%fZ', paid.created_at, '+1 hour')
  AND COALESCE(share.recorded_by, paid.recorded_by) IS paid.recorded_by)`;

const HAS_GONE_AGAIN = `EXISTS (SELECT 1 FROM money_movements WHERE sale_id = COALESCE(paid.transaction_id, paid.id)
  AND entry_id = paid.id AND kind = 'payment_back')`;

/** In JSON, since thousands of rows take longer to hand over than to find. */
const listSql = (columns: Record<string, string>, from: string): string => {
  const named = Object.entries(columns).map(([name, value]) => `'${name}', ${value}`);
  return `(SELECT json_group_array(json_object(${named.join(', ')})) FROM ${from})`;
};

/** Of these customers, a list in JSON, the accounts with money from the road. Nobody asks it of the others. */
export const ACCOUNTS_SQL = `
  SELECT account.value AS customerId, c.credit_balance_cents AS balanceCents,
    COALESCE(c.store_id, (SELECT store_id FROM credit_transactions WHERE customer_id = account.value LIMIT 1)) AS storeId,
    ${listSql(
      {
        entryId: 'entry.id',
        saleId: 'entry.transaction_id',
        cents: 'entry.amount_cents',
        at: CAME_IN_AT,
        waitsFrom: WAITS_FROM,
        bouncedAt: `iif(${clearingSql('entry')} = 'bounced', ${detailOf('bounced_at')}, NULL)`,
        type: 'entry.type',
        cause: 'entry.cause',
      },
      'credit_transactions entry WHERE entry.customer_id = account.value AND entry.deleted_at IS NULL',
    )} AS entries,
    ${listSql(
      { entryId: 'share.credit_transaction_id', saleId: 'share.sale_id', cents: 'share.amount_cents' },
      `payment_allocations share CROSS JOIN credit_transactions paid ON paid.id = share.credit_transaction_id
        WHERE share.customer_id = account.value AND share.deleted_at IS NULL AND ${SPLIT_AT_ONCE}
          AND (share.status = 'applied' OR share.status = 'reversed' AND ${HAS_GONE_AGAIN})`,
    )} AS shares,
    (SELECT json_group_array(s.id) FROM sales s
      WHERE s.customer_id = account.value AND s.lifecycle_status IN ${VOIDED.list}) AS voided
  FROM json_each(?) account LEFT JOIN customers c ON c.id = account.value
  WHERE EXISTS (SELECT 1 FROM credit_transactions WHERE customer_id = account.value AND visit_id IS NOT NULL)`;

interface Entry {
  entryId: string;
  saleId: string | null;
  cents: number;
  /** When it moved the balance. Null for a cheque that has never cleared. */
  at: string | null;
  /** Of a cheque: since when it is to pay its sale. */
  waitsFrom: string | null;
  bouncedAt: string | null;
  type: string;
  cause: string | null;
}

interface Share {
  entryId: string;
  saleId: string;
  cents: number;
}

interface Money {
  entryId: string | null;
  saleId: string | null;
  left: number;
  /** Store credit and kept change, which a void or a refused return takes back. */
  isCredit: boolean;
  /** It had paid another sale, which was undone. */
  isFreed: boolean;
}

interface Charge {
  saleId: string | null;
  open: number;
  isSpentCredit: boolean;
}

interface Paid {
  money: Money;
  saleId: string | null;
  /** None where the money came ahead of it, or the sale never went on the account. */
  charge?: Charge;
  cents: number;
  from: string;
  until: string | null;
  isFreed: boolean;
}

/** One customer's account as it was at each moment. */
class Account {
  /** What can be spent, the oldest first. */
  #purse: Money[] = [];
  #charges: Charge[] = [];
  readonly #charged = new Set<string | null>();
  readonly #paidAhead = new Map<string | null, number>();
  #paid: Paid[] = [];
  readonly #ended: Paid[] = [];
  readonly #toCharge: ReadonlyMap<string | null, number>;
  /** How much of each sale cheques are to pay. */
  readonly #awaited = new Map<string | null, number>();

  /** `toCharge`: how much of each sale ever goes onto the account. */
  constructor(toCharge: ReadonlyMap<string | null, number>) {
    this.#toCharge = toCharge;
  }

  get history(): Paid[] {
    return [...this.#ended, ...this.#paid];
  }

  #pay(money: Money, saleId: string | null, cents: number, from: string, charge?: Charge): void {
    if (cents <= 0) return;
    money.left -= cents;
    if (charge) charge.open -= cents;
    this.#paid.push({ money, saleId, charge, cents, from, until: null, isFreed: money.isFreed });
  }

  /** Ends up to `most` of such payments, the latest first, and answers how much that was. */
  #undo(isMeant: (paid: Paid) => boolean, most: number, until: string, then: (paid: Paid, cents: number) => void) {
    let left = most;
    for (const paid of left > 0 ? this.#paid.filter(isMeant).reverse() : []) {
      const cents = Math.min(left, paid.cents);
      if (cents === 0) break;
      left -= cents;
      paid.cents -= cents;
      this.#ended.push({ ...paid, cents, until });
      then(paid, cents);
    }
    if (left < most) this.#paid = this.#paid.filter(({ cents }) => cents > 0);
    return most - left;
  }

  /** Without what waits for a cheque. */
  #openOf({ saleId, open, isSpentCredit }: Charge): number {
    return isSpentCredit ? open : clamp(open - (this.#awaited.get(saleId) ?? 0), 0, open);
  }

  /** What came for a sale that never goes onto the account is store credit there, and pays others once that is spent. */
  #freeLoose(at: string): void {
    const isLoose = ({ charge, saleId }: Paid) => !charge && !this.#toCharge.has(saleId);
    if (!this.#paid.some(isLoose)) return;
    const spent = sumBy(this.#charges, (charge) => this.#openOf(charge));
    const held = sumBy(this.#purse, ({ left }) => left);
    this.#undo(isLoose, Math.max(0, spent - held), at, ({ money }, cents) => {
      if (!this.#purse.includes(money)) this.#purse.push(money);
      money.left += cents;
    });
  }

  /** What is on the account pays what has been open the longest. */
  settle(at: string): void {
    this.#freeLoose(at);
    // What is left then pays also what waits for a cheque, which may never have been written.
    for (const openOf of [(charge: Charge) => this.#openOf(charge), ({ open }: Charge) => open])
      for (const charge of this.#purse.some(({ left }) => left > 0) ? this.#charges : [])
        for (const money of this.#purse)
          this.#pay(money, charge.saleId, Math.min(openOf(charge), money.left), at, charge);
    if (this.#purse.some(({ left }) => left === 0)) this.#purse = this.#purse.filter(({ left }) => left > 0);
    if (this.#charges.some(({ open }) => open === 0)) this.#charges = this.#charges.filter(({ open }) => open > 0);
  }

  charge(saleId: string | null, cents: number, isSpentCredit = false): void {
    const ahead = isSpentCredit ? 0 : Math.min(cents, this.#paidAhead.get(saleId) ?? 0);
    if (ahead > 0) this.#paidAhead.set(saleId, (this.#paidAhead.get(saleId) ?? 0) - ahead);
    if (!isSpentCredit) this.#charged.add(saleId);
    this.#charges.push({ saleId, open: cents - ahead, isSpentCredit });
  }

  /** A cheque is to pay so much of it, or below 0: it has cleared or bounced. */
  awaitCheque(saleId: string | null, cents: number): void {
    if (saleId) this.#awaited.set(saleId, (this.#awaited.get(saleId) ?? 0) + cents);
  }

  receive(money: Money, shares: readonly { saleId: string | null; cents: number }[], at: string): void {
    for (const { saleId, cents } of shares) {
      let left = Math.min(cents, money.left);
      for (const charge of this.#charges) {
        if (charge.saleId !== saleId) continue;
        const part = Math.min(left, charge.open);
        this.#pay(money, saleId, part, at, charge);
        left -= part;
      }
      if (this.#charged.has(saleId)) continue;
      const before = this.#paidAhead.get(saleId) ?? 0;
      const ahead = Math.min(left, (this.#toCharge.get(saleId) ?? Infinity) - before);
      this.#pay(money, saleId, ahead, at);
      this.#paidAhead.set(saleId, before + ahead);
    }
    this.#purse.push(money);
  }

  /** Less is owed on a sale. Where it costs less, what had paid it can be spent again. */
  discharge(saleId: string | null, cents: number, at: string, costsLess: boolean): void {
    let left = cents;
    for (const charge of this.#charges) {
      if (charge.saleId !== saleId) continue;
      const part = Math.min(left, charge.open);
      charge.open -= part;
      left -= part;
    }
    const isMeant = (paid: Paid) => costsLess && saleId !== null && paid.saleId === saleId;
    left -= this.#undo(isMeant, left, at, ({ money }, part) => {
      if (!this.#purse.includes(money)) this.#purse.unshift(money);
      money.left += part;
      money.isFreed = true;
    });
    this.#purse.push({ entryId: null, saleId, left, isCredit: true, isFreed: false });
  }

  /** Money is gone again, and what it had paid is open again. Answers how much of it was not found. */
  takeBack(isMeant: (money: Money) => boolean, cents: number, at: string): number {
    let left = cents;
    for (const money of this.#purse.filter(isMeant)) {
      const part = Math.min(left, money.left);
      money.left -= part;
      left -= part;
    }
    const undone = this.#undo(
      ({ money }) => isMeant(money),
      left,
      at,
      ({ charge }, part) => {
        if (!charge) return;
        if (!this.#charges.includes(charge)) this.#charges.unshift(charge);
        charge.open += part;
      },
    );
    return left - undone;
  }
}

function historyOf(row: AccountRow): Paid[] {
  const entries: Entry[] = JSON.parse(row.entries);
  const shares = Map.groupBy(JSON.parse(row.shares) as Share[], ({ entryId }) => entryId);
  const toCharge = new Map<string | null, number>();
  for (const { saleId, cents, cause } of entries)
    if (cents > 0 && !isCausedBy({ cause }, 'credit_spent')) toCharge.set(saleId, (toCharge.get(saleId) ?? 0) + cents);
  const account = new Account(toCharge);
  // A void's corrections name no sale, but take their ids from it.
  const voidedBy = new Map(
    (JSON.parse(row.voided) as string[]).flatMap((saleId) =>
      VOID_PARTS.map((part) => [voidReversalIdForSale(saleId, part), saleId]),
    ),
  );

  function take(entry: Entry, at: string): void {
    const { entryId, type } = entry;
    const saleId = entry.saleId ?? voidedBy.get(entryId) ?? null;
    const cents = Math.abs(entry.cents);
    const isCredit = type === 'credit' || isBeyondSale(entry);
    if (entry.cents < 0 && (isCredit || PAYMENT_ENTRIES.includes(type))) {
      const named = !isCredit && saleId ? [{ saleId, cents }] : [];
      const money = { entryId, saleId, left: cents, isCredit, isFreed: false };
      if (CLEARS_LATER.includes(type)) account.awaitCheque(saleId, entry.cents);
      account.receive(money, shares.get(entryId) ?? named, at);
    } else if (entry.cents < 0) {
      account.discharge(saleId, cents, at, !isCausedBy(entry, 'goods_returned'));
    } else if (isCausedBy(entry, 'sale_voided', 'return_refused')) {
      const rest = account.takeBack((money) => money.isCredit && money.saleId === saleId, cents, at);
      account.charge(isCausedBy(entry, 'return_refused') ? saleId : null, rest);
    } else {
      account.charge(saleId, cents, isCausedBy(entry, 'credit_spent'));
    }
    account.settle(at);
  }

  function bounce({ entryId, saleId, cents, at }: Entry, bouncedAt: string): void {
    if (at) account.takeBack((money) => money.entryId === entryId, 0 - cents, bouncedAt);
    else account.awaitCheque(saleId, cents);
    account.settle(bouncedAt);
  }

  // What a device no longer has of the account's beginning.
  const known = sumBy(entries, ({ at, bouncedAt, cents }) => (at && !bouncedAt ? cents : 0));
  const before = row.balanceCents === null ? 0 : row.balanceCents - known;
  if (before > 0) account.charge(null, before);
  else account.receive({ entryId: null, saleId: null, left: 0 - before, isCredit: false, isFreed: false }, [], '');
  // Of what happened at once, the debt came first.
  const stepOf = (entry: Entry, at: string | null, work: typeof take) =>
    at ? [{ key: `${at} ${entry.cents > 0 ? 0 : 1}${entry.entryId}`, at, entry, work }] : [];
  const steps = entries.flatMap((entry) => [
    ...stepOf(entry, entry.waitsFrom, ({ saleId, cents }) => account.awaitCheque(saleId, 0 - cents)),
    ...stepOf(entry, entry.at, take),
    ...stepOf(entry, entry.bouncedAt, bounce),
  ]);
  for (const { at, entry, work } of steps.sort((a, b) => (a.key < b.key ? -1 : 1))) work(entry, at);
  return account.history;
}

export const PAID_COLUMNS = ['store_id', 'sale_id', 'entry_id', 'cents', 'since', 'until', 'is_freed'] as const;

/** What each payment has paid of each sale. */
export const paidSalesOf = (account: AccountRow) =>
  historyOf(account).flatMap(({ saleId: sale_id, money, cents, from: since, until, isFreed }) => {
    if (sale_id === null || money.entryId === null) return [];
    const is_freed = Number(isFreed);
    return [{ store_id: account.storeId, sale_id, entry_id: money.entryId, cents, since, until, is_freed }];
  });
