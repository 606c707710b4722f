/** An order only moves forward through these. */
export const FULFILLMENT_STAGES = ['placed', 'processing', 'packing', 'packed', 'shipped', 'delivered'] as const;

export type FulfillmentStage = (typeof FULFILLMENT_STAGES)[number];

const ALIASES = new Map<string, FulfillmentStage>([
  ['assigned', 'processing'],
  ['ready', 'packed'],
  ['ready_for_delivery', 'packed'],
  ['out_for_delivery', 'shipped'],
  ['fulfilled', 'delivered'],
  ['closed', 'delivered'],
  ['completed', 'delivered'],
]);

/** Any text that names no stage counts as "placed". */
export function parseStage(status: string | null | undefined): FulfillmentStage {
  const text = status?.trim().toLowerCase() ?? '';
  return FULFILLMENT_STAGES.find((stage) => stage === text) ?? ALIASES.get(text) ?? 'placed';
}

export const stageRank = (stage: FulfillmentStage): number => FULFILLMENT_STAGES.indexOf(stage);
