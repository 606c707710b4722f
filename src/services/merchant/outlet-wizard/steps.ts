/*
 * Holds the order of the set-up steps and decides which of them may be opened. Moving forward asks
 * wizardContinueBlock about each required step before the target, while moving back is free.
 * Separately, outletSetupGaps sorts out what an outlet lacks and outletSetupGapLabel puts it into
 * words. The last part makes the link that leads back into the wizard and accepts such a link from
 * a parameter only after checking it. Everything works on its arguments alone, without state.
 */
import { dotted } from '#lib/values.ts';

/**
 * The position in this list is the order of the wizard, and canOpenWizardStep relies on it. `as
 * const` keeps the keys literal, so that WizardStep is a union of them and not just string.
 */
export const OUTLET_WIZARD_STEPS = [
  { key: 'outlet', label: 'Outlet', required: true },
  { key: 'catalog', label: 'Catalog', required: true },
  { key: 'products', label: 'Products', required: false },
  { key: 'warehouse', label: 'Warehouse', required: true },
  { key: 'operations', label: 'Operations', required: false },
  { key: 'review', label: 'Review', required: true },
] as const;

export type WizardStep = (typeof OUTLET_WIZARD_STEPS)[number]['key'];

interface WizardState {
  catalogId: string;
  catalogs: readonly { id: string }[];
  warehouseIds: readonly string[];
  warehouses: readonly { id: string }[];
}

/**
 * Gives -1 for a step that is not in the list.
 */
export const outletWizardStepIndex = (step: string): number => OUTLET_WIZARD_STEPS.findIndex(({ key }) => key === step);

/** Why the step cannot be left yet, or null. */
export function wizardContinueBlock(step: string, state: WizardState): string | null {
  if (step === 'catalog') {
    const chosen = state.catalogId.trim();
    if (!chosen) return 'Choose a catalog or create one.';
    // An empty list of catalogs cannot refute the choice, so it passes. Once there are entries,
    // the chosen id must be among them.
    const isOffered = state.catalogs.length === 0 || state.catalogs.some(({ id }) => id === chosen);
    return isOffered ? null : 'That catalog is not available for this organisation.';
  }
  // A chosen id counts only while its warehouse is still listed. Unlike with catalogs, an empty
  // list blocks the step.
  const hasWarehouse = state.warehouses.some(({ id }) => state.warehouseIds.includes(id));
  return step === 'warehouse' && !hasWarehouse ? 'Choose a warehouse or create one.' : null;
}

export function canOpenWizardStep(current: string, target: string, state: WizardState): boolean {
  const index = outletWizardStepIndex(target);
  if (index <= outletWizardStepIndex(current)) return true;
  // Looks at all required steps before the target, also those behind the current one. A warehouse
  // that has gone since thus blocks the way from operations to review.
  return !OUTLET_WIZARD_STEPS.slice(0, index).some(({ key, required }) => required && wizardContinueBlock(key, state));
}

interface GapInput {
  catalogId?: string | null;
  productCountKnown?: boolean;
  productCount?: number | null;
  /** How many of them the outlet sells, if that is known. */
  listedCount?: number;
  warehouseCount: number;
}

/**
 * The catalog gaps exclude one another, so at most one of them is reported. An unknown product
 * count is no gap, and neither is a missing listedCount; a count known to be 0 is.
 */
export function outletSetupGaps(input: GapInput) {
  const { catalogId, productCountKnown = false, productCount, listedCount, warehouseCount } = input;
  const missingCatalog = !catalogId?.trim();
  const emptyCatalog = !missingCatalog && productCountKnown && !productCount;
  const nothingListed = !missingCatalog && !emptyCatalog && listedCount === 0;
  return { missingCatalog, emptyCatalog, nothingListed, missingWarehouse: warehouseCount < 1 };
}

/**
 * The parts that do not apply are false, and a result without any text becomes null.
 */
export function outletSetupGapLabel(gaps: ReturnType<typeof outletSetupGaps>): string | null {
  const catalog = gaps.missingCatalog ? 'No catalog' : gaps.emptyCatalog && 'Empty catalog';
  return dotted(catalog, gaps.nothingListed && 'Nothing listed', gaps.missingWarehouse && 'No warehouse') || null;
}

const OUTLETS_PAGE = '/merchant/merchant-hub/outlets?';

export const outletWizardReturnHref = (storeId: string) =>
  `${OUTLETS_PAGE}storeId=${encodeURIComponent(storeId)}&wizard=1` as const;

/**
 * A broken percent escape makes decodeURIComponent throw. The empty text returned instead fails
 * the prefix check of safeOutletWizardReturn.
 */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}

/** The link is rebuilt from the outlet's id, so it can lead nowhere else. */
export function safeOutletWizardReturn(parameter: unknown) {
  // A parameter that is given more than once can arrive as an array, and its first value counts.
  const first: unknown = Array.isArray(parameter) ? parameter[0] : parameter;
  const link = typeof first === 'string' ? decoded(first) : '';
  if (!link.startsWith(OUTLETS_PAGE) || /\\|\/\//.test(link)) return null;
  const query = new URLSearchParams(link.slice(OUTLETS_PAGE.length));
  const storeId = query.get('storeId') ?? '';
  // The id may hold only letters, digits, underscores and hyphens, so 's.1' gives null. Other
  // parameters of the link are dropped by the rebuilding.
  return query.get('wizard') === '1' && /^[\w-]+$/.test(storeId) ? outletWizardReturnHref(storeId) : null;
}
