// What the shop would have on paper: kept from what people did, by plain arithmetic and none of the app's rules.

export interface SaleLine {
  productId: string;
  /** In the unit that was sold, which holds `size` stock units and costs `priceCents`. */
  quantity: number;
  size: number;
  priceCents: number;
  cents: number;
  taxCents: number;
}

export interface Sale {
  storeId: string;
  tender: 'cash' | 'on_account' | 'cheque';
  lines: SaleLine[];
  discountCents: number;
  taxCents: number;
  /** After the discount. It is the sum of the next three: money, store credit and new debt. */
  totalCents: number;
  paidCents: number;
  creditCents: number;
  debtCents: number;
  /** Change that was left on the account. */
  depositCents: number;
  /** Whose account it is. */
  phone: string | null;
  isVoid: boolean;
}

export interface Cheque {
  storeId: string;
  phone: string;
  cents: number;
  /** What any till has said of it. */
  statuses: Set<string>;
}

export class Books {
  readonly sales = new Map<string, Sale>();
  /** Sales that another room keeps the books of: the outlet of each. */
  readonly otherSales = new Map<string, string>();
  /** By sale; one taken on account, by its payment's key. */
  readonly cheques = new Map<string, Cheque>();
  readonly #stockChanges: { storeId: string; productId: string; quantity: number }[] = [];
  readonly #accountChanges: { storeId: string; phone: string; cents: number }[] = [];
  readonly #sections = new Map<unknown, unknown>();
  /** The wall clock, which no till can set. */
  readonly now: () => number;

  constructor(now: () => number) {
    this.now = now;
  }

  /** A room's own pages: one instance of its class for the day. */
  section<T>(Section: new () => T): T {
    if (!this.#sections.has(Section)) this.#sections.set(Section, new Section());
    return this.#sections.get(Section) as T;
  }

  moveStock(storeId: string, productId: string, quantity: number): void {
    this.#stockChanges.push({ storeId, productId, quantity });
  }

  moveAccount(storeId: string, phone: string, cents: number): void {
    this.#accountChanges.push({ storeId, phone, cents });
  }

  /** What the sale's cheque has brought in. A bounce at one till outweighs a clearing at another. */
  clearedCents(saleId: string): number {
    const cheque = this.cheques.get(saleId);
    return cheque?.statuses.has('cleared') && !cheque.statuses.has('bounced') ? cheque.cents : 0;
  }

  #standingSales(storeId: string): Sale[] {
    return [...this.sales.values()].filter((sale) => sale.storeId === storeId && !sale.isVoid);
  }

  stockChange(storeId: string, productId: string): number {
    let change = 0;
    for (const moved of this.#stockChanges) {
      if (moved.storeId === storeId && moved.productId === productId) change += moved.quantity;
    }
    for (const line of this.#standingSales(storeId).flatMap((sale) => sale.lines)) {
      if (line.productId === productId) change -= line.quantity * line.size;
    }
    return change;
  }

  balanceChange(storeId: string, phone: string): number {
    const isTheirs = (entry: { storeId: string; phone: string | null }) =>
      entry.storeId === storeId && entry.phone === phone;
    let cents = 0;
    for (const entry of this.#accountChanges.filter(isTheirs)) cents += entry.cents;
    for (const sale of this.#standingSales(storeId).filter(isTheirs)) {
      cents += sale.debtCents + sale.creditCents - sale.depositCents;
    }
    for (const [saleId, cheque] of this.cheques) {
      if (isTheirs(cheque)) cents -= this.clearedCents(saleId);
    }
    return cents;
  }
}
