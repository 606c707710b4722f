// Who stamps an outlet's sales: the simulator, the authority's sandbox, or the authority.
import { asRecord, statusWord } from '../../values.ts';

export const FISCAL_MODES = ['simulator', 'sandbox', 'live'] as const;

export type FiscalMode = (typeof FISCAL_MODES)[number];

export const normalizeFiscalMode = (value: unknown): FiscalMode | null =>
  FISCAL_MODES.find((mode) => mode === statusWord(value)) ?? null;

export const fiscalModeFromTaxConfiguration = (configuration: unknown): FiscalMode | null =>
  normalizeFiscalMode(asRecord(configuration).fiscal_mode);
