/*
 * Reads a sale's stored metadata, whose keys come in camel case or snake case, into one set of
 * fields and a sale channel. The channel is judged from the `source` record inside the metadata
 * or, for a row with its own channel column, from that column first. The spellings of a key are
 * tried in the order of the arguments.
 */
import { asRecord, firstNumber, firstText, isRecord, type JsonRecord, parseJson, statusWord } from '#lib/values.ts';

const CHANNEL_LABELS = {
  pos: 'POS',
  marketplace_b2c: 'Marketplace',
  marketplace_b2b: 'Marketplace · B2B',
  unknown: 'In-store',
};

export type SaleChannel = keyof typeof CHANNEL_LABELS;

export const saleChannelLabel = (channel: SaleChannel): string => CHANNEL_LABELS[channel];

export function saleChannelFromMetadata(metadata: JsonRecord): SaleChannel {
  const source = asRecord(metadata.source);
  const [platform, variant, channel] = [source.platform, source.variant, source.channel].map((text) =>
    statusWord(text),
  );
  if (platform === 'marketplace' || metadata.is_shadow_transaction === true || metadata.order_id) {
    // Marketplace sales count as B2B unless the variant or channel says b2c, so a bare `order_id`
    // gives `marketplace_b2b`.
    return variant === 'b2c' || channel === 'b2c' ? 'marketplace_b2c' : 'marketplace_b2b';
  }
  return platform === 'pos' || channel === 'in_store' ? 'pos' : 'unknown';
}

export function saleChannelOfRow(sale: { channel: string; source: unknown }): SaleChannel {
  const channel = statusWord(sale.channel);
  if (channel === 'online_b2c') return 'marketplace_b2c';
  if (channel === 'online_b2b') return 'marketplace_b2b';
  const bySource = saleChannelFromMetadata({ source: sale.source });
  // An `in_store` column decides only where the source says nothing: with platform `marketplace`
  // in the source the sale stays a marketplace one.
  return bySource === 'unknown' && channel === 'in_store' ? 'pos' : bySource;
}

export type ParsedTransactionMetadata = ReturnType<typeof parseTransactionMetadata>;

/** Takes the stored text or the parsed object. */
export function parseTransactionMetadata(metadata: unknown) {
  const parsed = typeof metadata === 'string' ? parseJson(metadata) : metadata;
  // Anything but a record leaves `raw` null, and the fields are then read from an empty object,
  // which gives the channel `unknown`.
  const raw = isRecord(parsed) ? parsed : null;
  const meta = raw ?? {};
  const source = asRecord(meta.source);
  return {
    amountReceivedCents: firstNumber(
      meta.amountReceivedCents,
      meta.amount_received_cents,
      meta.amountReceived,
      meta.amount_received,
      meta.amount,
    ),
    changeDueCents: firstNumber(
      meta.changeDueCents,
      meta.change_due_cents,
      meta.changeDue,
      meta.change_due,
      meta.change,
    ),
    fulfillmentStatus: firstText(meta.fulfillmentStatus, meta.fulfillment_status),
    expectedDeliveryAt: firstText(meta.expectedDeliveryAt, meta.expected_delivery_at),
    deliveredAt: firstText(meta.deliveredAt, meta.delivered_at),
    institutionName: firstText(
      source.org_name,
      source.orgName,
      source.institution_name,
      source.institutionName,
      meta.institution_name,
      meta.institutionName,
    ),
    departmentName: firstText(source.department_name, source.departmentName, meta.department_name, meta.departmentName),
    saleChannel: saleChannelFromMetadata(meta),
    raw,
  };
}
