import { UserError } from '#lib/user-error.ts';

/** The sale or the customer's account has changed since its refund was shown. Nothing is recorded. */
export class OtherMoneyBack<Quote> extends UserError {
  readonly quote: Quote;

  constructor(quote: Quote) {
    super('The sale has changed, and another sum goes back by now. Check it and try again.');
    this.quote = quote;
  }
}
