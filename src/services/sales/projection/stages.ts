import { jsonOrEmpty } from '#db/json-sql.ts';
import { CANCELLED } from '#lib/trade/orders/called-off.ts';
import { DELIVERED, OPEN_STAGES } from '#lib/trade/orders/fulfillment-stage.ts';

const LIFECYCLES = [
  ['completed', DELIVERED],
  ['open', OPEN_STAGES],
  ['cancelled', CANCELLED],
] as const;

/** Null for a stage that says nothing about the sale's lifecycle. */
export const lifecycleOfStage = (stage: string | null): string | null =>
  LIFECYCLES.find(([, stages]) => stages.includes(stage))?.[0] ?? null;

/** As `lifecycleOfStage`. */
export const lifecycleOfStageSql = (stage: string): string =>
  `CASE ${LIFECYCLES.map(([lifecycle, stages]) => `WHEN ${stages.sql(stage)} THEN '${lifecycle}'`).join(' ')} END`;

/** A field of the metadata of the transaction `t`, under either spelling; null when it is blank. */
export const metadataTextSql = (...names: string[]): string =>
  `COALESCE(${names.map((name) => `NULLIF(trim(${jsonOrEmpty('t.metadata')} ->> '${name}'), '')`).join(', ')}, NULL)`;

export const METADATA_STAGE_SQL = metadataTextSql('fulfillmentStatus', 'fulfillment_status');
