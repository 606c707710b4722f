/*
 * Saves a whole outlet draft, from the first checks to the refreshed data. The action checks the
 * form and the user's rights, asks for the needed consents, sends everything, refreshes the
 * queries and only then drops the saved edits. A refusal or failure on the way ends the run with
 * the edits kept, and onSaved runs only after full success.
 */
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { errorMessage } from '#lib/values.ts';
import { type OutletKey, outletConfigQuery, outletListingsQuery } from '#services/merchant/outlet-config/queries.ts';
import {
  FiscalPendingDisableError,
  outletIdentityProblem,
  saveOutletConfiguration,
} from '#services/merchant/outlet-config/save.ts';
import { OutletEntryError } from '#services/merchant/outlet-config/writes.ts';
import { userOutletsQuery } from '#services/merchant/queries.ts';
import { isGhanaOutletForm } from '#services/sales/fiscal/outlet-form.ts';
import { confirm, showSuccessToast, showWarningToast, useAction } from '#ui/index.ts';
import { agreesToAudience, agreesToListings } from './final-saves.ts';
import type { OutletDraft } from './use-outlet-draft.ts';

interface SaveOptions {
  canUpdate: boolean;
  isOwner: boolean;
  /** The general part lacks something, wherever the user pressed Save. */
  onIncomplete(): void;
  /** The payout account has no number. */
  onMissingNumber(): void;
}

export function useSaveOutlet(
  outlet: OutletKey,
  draft: OutletDraft,
  { onIncomplete, onMissingNumber, ...rights }: SaveOptions,
) {
  const { form, loaded } = draft;
  // Built on render from the same draft that forgetSaved later belongs to, so what is forgotten is
  // what was sent.
  const input = {
    ...outlet,
    ...draft.lists,
    form,
    loaded,
    canUpdateSettings: rights.canUpdate,
    saveMarketplaceVisibility: rights.isOwner,
  };

  /** False when the user keeps E-VAT on after all. */
  async function send(): Promise<boolean> {
    // The first try carries no consent. Only FiscalPendingDisableError leads to the question, and
    // a yes sends the same input again with confirmFiscalDisable. A failure of that second try
    // goes to the caller.
    try {
      await saveOutletConfiguration(input);
    } catch (error) {
      if (!(error instanceof FiscalPendingDisableError)) throw error;
      // With 3 pending the text starts "3 fiscal events"; an unknown count reads "Some".
      const message = `${error.pending ?? 'Some'} fiscal events are still pending or failed. Disable EVAT anyway?`;
      const answers = { cancelText: 'Keep on', confirmText: 'Disable anyway', destructive: true };
      if (!(await confirm('Pending EVAT documents', message, answers))) return false;
      await saveOutletConfiguration({ ...input, confirmFiscalDisable: true });
    }
    return true;
  }

  return useAction(async (onSaved?: () => void) => {
    const incomplete = outletIdentityProblem(form);
    if (incomplete) {
      onIncomplete();
      return showWarningToast(incomplete);
    }
    // This stops the whole save, not just its fiscal part, whichever field was edited.
    if (isGhanaOutletForm(form) && !rights.canUpdate) {
      return showWarningToast('You need settings:update to change Ghana EVAT.');
    }
    try {
      // The questions come one after the other: a no to the audience skips the one about listings,
      // and nothing is sent until both have passed.
      const agrees = (await agreesToAudience(loaded.form, form)) && (await agreesToListings(outlet, loaded.form, form));
      if (!agrees || !(await send())) return;
    } catch (error) {
      // An error tied to a field is handed to the caller without a toast or a refresh.
      if (error instanceof OutletEntryError && error.field) return onMissingNumber();
      showWarningToast(errorMessage(error, 'Save failed.'));
      // Earlier sections may have been saved, and the next save is compared with what the cloud holds now.
      return void refreshQueries(outletConfigQuery);
    }
    await refreshQueries(outletConfigQuery, outletListingsQuery, userOutletsQuery);
    draft.forgetSaved();
    showSuccessToast('Outlet settings saved.');
    onSaved?.();
  });
}
