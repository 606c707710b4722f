// What the shop would have on paper: kept from what people did, by plain arithmetic and none of the app's rules.

export interface Sale {
  storeId: string;
  totalCents: number;
  lines: { productId: string; quantity: number }[];
  /** Whose account it went on, and with how much. */
  phone: string | null;
  debtCents: number;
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
  /** By sale. */
  readonly cheques = new Map<string, Cheque>();
  readonly #stockChanges: { storeId: string; productId: string; quantity: number }[] = [];
  readonly #accountChanges: { storeId: string; phone: string; cents: number }[] = [];
  /** For each edited field, the values that nobody has knowingly replaced. One of them must be the last word. */
  readonly lastWords = new Map<string, Set<string>>();

  moveStock(storeId: string, productId: string, quantity: number): void {
    this.#stockChanges.push({ storeId, productId, quantity });
  }

  moveAccount(storeId: string, phone: string, cents: number): void {
    this.#accountChanges.push({ storeId, phone, cents });
  }

  edit(storeId: string, phone: string, field: string, seen: string | null, written: string): void {
    const key = [storeId, phone, field].join();
    const values = this.lastWords.get(key) ?? new Set();
    if (seen) values.delete(seen);
    this.lastWords.set(key, values.add(written));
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
      if (line.productId === productId) change -= line.quantity;
    }
    return change;
  }

  balanceChange(storeId: string, phone: string): number {
    const isTheirs = (entry: { storeId: string; phone: string | null }) =>
      entry.storeId === storeId && entry.phone === phone;
    let cents = 0;
    for (const entry of this.#accountChanges.filter(isTheirs)) cents += entry.cents;
    for (const sale of this.#standingSales(storeId).filter(isTheirs)) cents += sale.debtCents;
    for (const { statuses, ...cheque } of [...this.cheques.values()].filter(isTheirs)) {
      if (statuses.has('cleared') && !statuses.has('bounced')) cents -= cheque.cents;
    }
    return cents;
  }
}
