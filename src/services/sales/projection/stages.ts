import { jsonOrEmpty } from '#db/json-sql.ts';
import { statusWord } from '#lib/values.ts';

export const NOT_REQUIRED = 'not_required';

export const OPEN_STAGES = ['placed', 'pending', 'processing', 'packing', 'assigned', 'packed', 'shipped'];

const STAGES = [...OPEN_STAGES, NOT_REQUIRED, 'delivered', 'cancelled'];

const ALIASES = new Map([
  ['fulfilled', 'delivered'],
  ['completed', 'delivered'],
  ['ready', 'packed'],
  ['canceled', 'cancelled'],
]);

export function normalizeStage(status: unknown): string {
  const word = statusWord(status);
  return STAGES.includes(word) ? word : (ALIASES.get(word) ?? 'pending');
}

/** Null for a stage that says nothing about the sale's lifecycle. */
export function lifecycleOfStage(stage: string): string | null {
  if (stage === 'delivered' || stage === 'fulfilled') return 'completed';
  return OPEN_STAGES.includes(stage) ? 'open' : null;
}

/** A field of the metadata of the transaction `t`, under either spelling; null when it is blank. */
export const metadataTextSql = (...names: string[]): string =>
  `COALESCE(${names.map((name) => `NULLIF(trim(${jsonOrEmpty('t.metadata')} ->> '${name}'), '')`).join(', ')}, NULL)`;

export const METADATA_STAGE_SQL = metadataTextSql('fulfillmentStatus', 'fulfillment_status');
