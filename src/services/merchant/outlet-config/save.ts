/*
 * Saves the full outlet form by comparing it with the outlet as loaded and building one write for
 * each part that differs. Each builder checks its part, then returns either false or a write whose
 * `send` makes the request. The list goes to `sendWrites` together with the sources that failed to
 * load, so that those are not overwritten with defaults. Several bodies carry the loaded values
 * along, which lets the cloud merge edits made at the same time. After the profile and the tenders
 * are accepted, their answers are also kept on this device.
 */
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { putOutletAssets } from '#services/cloud/business/outlet-assets.ts';
import { isStoreTypeScopeComplete } from '#services/outlets/store-type-scope.ts';
import { fiscalApiError, putFiscalCredentials } from '#services/sales/fiscal/fiscal-service.ts';
import { isGhanaOutletForm, validateGhanaEvatForm } from '#services/sales/fiscal/outlet-form.ts';
import { cacheGlobalPosPaymentPolicy, persistStorePosPaymentOverride } from '#services/sales/payments/policy/policy.ts';
import { isSame, normalizeOutletDisplayName, type OutletForm } from './form.ts';
import type { HydratedOutlet } from './hydrate.ts';
import { mirrorSavedProfile } from './mirror.ts';
import { usableIds } from './payment-options.ts';
import {
  brandingColumns,
  checkoutWrite,
  type Edited,
  generalColumns,
  OutletEntryError,
  payoutWrite,
  profileChanges,
  putSetting,
  sendWrites,
  shopWrites,
  type Write,
} from './writes.ts';

type Tenders = Pick<HydratedOutlet, 'posPayments' | 'accountPayments'>;

export interface OutletSaveInput extends Edited, Tenders, Pick<HydratedOutlet, 'warehouseIds' | 'supplierIds'> {
  merchantId: string;
  /** The outlet as it was read: only what differs from it is sent. */
  loaded: HydratedOutlet;
  confirmFiscalDisable?: boolean;
  saveMarketplaceVisibility?: boolean;
}

/**
 * Tells the caller that the cloud wants a confirmation before stamping goes off. The same save can
 * then be repeated with `confirmFiscalDisable`.
 */
export class FiscalPendingDisableError extends UserError {
  readonly code = 'FISCAL_PENDING_EVENTS';
  readonly pending?: number;

  constructor(message: string, pending?: number) {
    super(message);
    this.pending = pending;
  }
}

/** Why the outlet cannot be saved at all, or null. */
export function outletIdentityProblem({ storeTypeScope, openMarketId, displayName }: OutletForm): string | null {
  if (!isStoreTypeScopeComplete(storeTypeScope, openMarketId)) {
    return storeTypeScope
      ? 'Select an open market for this outlet.'
      : 'Select an operating environment for this outlet.';
  }
  // Checked after the operating environment, so a form with both problems reports that one first.
  const name = normalizeOutletDisplayName(displayName);
  return name.ok ? null : name.error;
}

/**
 * Blank texts become undefined. A key is passed on only outside the simulator and when typed, so
 * an empty key field does not count as a change.
 */
const fiscalBody = (form: OutletForm) => ({
  enabled: form.taxIncluded,
  mode: form.fiscalMode,
  tin: firstText(form.fiscalTin) ?? undefined,
  branch: firstText(form.fiscalBranch) ?? undefined,
  security_key: (form.fiscalMode !== 'simulator' && form.fiscalKey.trim()) || undefined,
});

function fiscalWrite({ storeId, form, loaded, confirmFiscalDisable }: OutletSaveInput): Write | false {
  // `fiscalEnabled` is not in the body, so it is compared separately.
  const isAsLoaded =
    isSame(fiscalBody(form), fiscalBody(loaded.form)) && form.fiscalEnabled === loaded.form.fiscalEnabled;
  // Stands before the validation: an outlet outside Ghana or with untouched settings must not be
  // stopped by E-VAT rules.
  if (!isGhanaOutletForm(form) || isAsLoaded) return false;
  const problem = validateGhanaEvatForm(form);
  if (problem) throw new OutletEntryError(problem);
  // The baseline sends null where there was no TIN or branch, which states “was empty” where
  // undefined would say nothing.
  const { mode, tin = null, branch = null } = fiscalBody(loaded.form);
  const body = {
    ...fiscalBody(form),
    confirm_disable: confirmFiscalDisable || undefined,
    loaded: { mode, tin, branch },
  };
  const send = () =>
    putFiscalCredentials(storeId, body).catch((error) => {
      const { code, message, pending } = fiscalApiError(error);
      // Only the pending-documents case gets its own type, with the count. Any other error is
      // passed on as it came.
      throw code === 'FISCAL_PENDING_EVENTS' ? new FiscalPendingDisableError(message, pending) : error;
    });
  return { source: 'fiscal', send };
}

const profileColumns = (form: OutletForm) => ({
  name: form.displayName.trim(),
  ...generalColumns(form),
  tax_included: form.taxIncluded,
  taxes_enabled: form.taxIncluded,
  ...brandingColumns(form),
});

/**
 * A fiscal change forces this write even when no profile column differs. It names no `source`, so
 * sources that failed to load do not hold it back.
 */
function profileWrite(input: OutletSaveInput, changesFiscal: boolean): Write | false {
  const { storeId, form } = input;
  const changes = profileChanges(input, profileColumns);
  if (!changes && !changesFiscal) return false;
  // Stamping and taxes go together, and the answer brings the new mode to this till.
  const taxes = changesFiscal && { tax_included: form.taxIncluded, taxes_enabled: form.taxIncluded };
  async function send() {
    const answer = await putSetting(storeId, 'profile', { ...changes, ...taxes });
    // After a fiscal change the mirrored state follows the tax switch, because that is what
    // `fiscalBody` sent as `enabled`. Otherwise the loaded state is kept.
    const fiscalEnabled = changesFiscal ? form.taxIncluded : form.fiscalEnabled;
    await mirrorSavedProfile(storeId, asRecord(answer?.store), { ...form, fiscalEnabled });
  }
  return { send };
}

function visibilityWrite({ storeId, form, loaded, saveMarketplaceVisibility }: OutletSaveInput): Write | false {
  const marketplace_visibility = form.marketplaceVisibility;
  // Needs both the caller's consent and a real difference; a changed value without the flag is
  // left unsent.
  if (!saveMarketplaceVisibility || marketplace_visibility === loaded.form.marketplaceVisibility) return false;
  return {
    source: 'visibility',
    send: () =>
      putSetting(storeId, 'marketplace-visibility', {
        marketplace_visibility,
        loaded: { marketplace_visibility: loaded.form.marketplaceVisibility },
      }),
  };
}

/**
 * Built from usable ids, so an option that is enabled but locked is not sent as chosen.
 */
const tenderBody = ({ posPayments, accountPayments }: Tenders) => ({
  methods: usableIds(posPayments),
  ledger_enabled: usableIds(accountPayments),
});

function tenderWrite(input: OutletSaveInput): Write | false {
  const [chosen, before] = [tenderBody(input), tenderBody(input.loaded)];
  // Comes before the check for an empty list: an outlet that had no usable tender when loaded can
  // still save its other parts.
  if (isSame(chosen, before)) return false;
  if (chosen.methods.length === 0) throw new OutletEntryError('Select at least one in-store POS payment method.');
  async function send() {
    const answer = await putSetting(input.storeId, 'pos-payment-methods', { ...chosen, loaded: before });
    // The cloud has accepted the tenders by now, so trouble with local storage must not make the
    // save look failed.
    await attempt('[OutletConfig] Could not keep the tenders on this device', async () => {
      if (answer?.global) await cacheGlobalPosPaymentPolicy(answer.global);
      // The cloud's answer wins over what was sent, since it may hold a merge: two colleagues'
      // edits can leave cash and `cod` where this one sent cash alone.
      const saved = (name: string, sent: string[]) => (Array.isArray(answer?.[name]) ? answer[name] : sent);
      await persistStorePosPaymentOverride(
        input.storeId,
        saved('effective', chosen.methods),
        saved('ledger_enabled', chosen.ledger_enabled),
      );
    });
  }
  return { source: 'tenders', send };
}

function assignmentWrite(input: OutletSaveInput): Write | false {
  const { merchantId, storeId, form, loaded, warehouseIds, supplierIds } = input;
  // Order does not matter: `b, a` against `a, b` gives undefined. `toSorted` copies, so the input
  // lists stay as they were.
  const changedIds = (now: string[], before: string[]) => (isSame(now.toSorted(), before.toSorted()) ? undefined : now);
  const catalogChanged = form.catalogId !== loaded.form.catalogId;
  const mode = form.catalogListingMode === loaded.form.catalogListingMode ? undefined : form.catalogListingMode;
  // Undefined marks a part as unchanged, while an empty id list is a real change that clears the
  // assignments. A new catalog, or a switch to `auto_all`, also asks for all its products to be
  // listed.
  const body = {
    catalog_id: (catalogChanged && form.catalogId) || undefined,
    catalog_listing_mode: mode,
    list_all_catalog_products: catalogChanged || mode === 'auto_all' || undefined,
    warehouse_ids: changedIds(warehouseIds, loaded.warehouseIds),
    supplier_ids: changedIds(supplierIds, loaded.supplierIds),
  };
  const opened = { warehouse_ids: loaded.warehouseIds, supplier_ids: loaded.supplierIds };
  const send = () => putOutletAssets(merchantId, storeId, { ...body, loaded: opened });
  // The loaded ids are added only inside `send`. In `body` they would make it differ from `{}`
  // every time, and an untouched outlet would be sent.
  return !isSame(body, {}) && { source: 'assignments', send };
}

/** Everything is checked before the first request, and E-VAT goes first: its refusal leaves the outlet untouched. */
export async function saveOutletConfiguration(input: OutletSaveInput): Promise<void> {
  const problem = outletIdentityProblem(input.form);
  if (problem) throw new OutletEntryError(problem);
  // Built ahead of the list because the profile write needs to know whether stamping changes.
  const fiscal = fiscalWrite(input);
  // A builder that throws does so while this array is being put together, before `sendWrites` is
  // called. Parts without a change are false and stay in the list as such.
  await sendWrites(
    [
      fiscal,
      profileWrite(input, fiscal !== false),
      visibilityWrite(input),
      checkoutWrite(input),
      tenderWrite(input),
      payoutWrite(input),
      ...shopWrites(input),
      assignmentWrite(input),
    ],
    input.loaded.failed,
  );
}
