// Whether the cloud's copy of a sale may overwrite the device's, and with which fulfilment stage.
import { NOT_REQUIRED } from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstText, isFlagOn, type JsonRecord, statusWord } from '#lib/values.ts';

const isRealStage = (status: unknown): boolean => (statusWord(status) || NOT_REQUIRED) !== NOT_REQUIRED;

export const isOnlineMarketplaceSale = (sale: JsonRecord): boolean =>
  statusWord(sale.origin_platform) === 'marketplace' ||
  ['online_b2c', 'online_b2b'].includes(statusWord(sale.channel)) ||
  statusWord(asRecord(sale.source).platform) === 'marketplace';

export function isPaymentOnly(sale: JsonRecord): boolean {
  const source = asRecord(sale.source);
  return (
    isFlagOn(source.payment_only ?? sale.payment_only) ||
    statusWord(source.type, asRecord(source.source).type) === 'account_collect'
  );
}

/** A local stage is kept over the cloud's "not_required"; a sale that only takes money never has one. */
export function resolveIncomingSaleFulfillmentStatus(sale: JsonRecord, localStatus?: string | null): string {
  if (isPaymentOnly(sale)) return NOT_REQUIRED;
  const stage = [firstText(sale.fulfillment_status, sale.fulfillmentStatus), firstText(localStatus)].find(isRealStage);
  return stage ?? (isOnlineMarketplaceSale(sale) ? 'placed' : NOT_REQUIRED);
}

export function shouldSkipSaleApply(
  localVersion: number | null | undefined,
  incomingVersion: number | null | undefined,
  localStatus: string | null | undefined,
  incomingStatus: string | null | undefined,
): boolean {
  const lead = (localVersion ?? 0) - (incomingVersion ?? 1);
  if (lead !== 0) return lead > 0;
  return !(statusWord(localStatus) === NOT_REQUIRED && isRealStage(incomingStatus));
}
