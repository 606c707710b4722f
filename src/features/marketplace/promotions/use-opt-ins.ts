/*
 * Holds the typed discounts and ticked products of one campaign and turns them into opt-in calls.
 * Typed text lies over the saved discount of a row until a call succeeds. Single saves, removals
 * and the bulk opt-in all go through `send`, which marks the rows as running, makes the calls,
 * brings the cached products up to date and only then drops the typed text. `stateOf` packs all
 * this for one row, and `bar` does so for the selection.
 */
import { useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { editAnswer, refreshQueries } from '#features/shared/use-cloud-query.ts';
import { counted } from '#lib/quantity.ts';
import { errorMessage } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import {
  type Campaign,
  type PromoSubscription,
  type PromotionProductRow,
  removeOptIn,
  saveOptIn,
} from '#services/marketplace/promotions/campaign-api.ts';
import {
  computeCampaignPriceCents,
  isDiscountValid,
  readDiscount,
  subscribeInBatches,
} from '#services/marketplace/promotions/campaigns.ts';
import { campaignProductsQuery } from '#services/marketplace/queries.ts';
import { showErrorToast, showInfo, showSuccessToast, showWarningToast, useAction, useConfirmLeave } from '#ui/index.ts';

/** Answers the opt-in that stands now. */
type OptInCall = (row: PromotionProductRow) => Promise<PromoSubscription | null>;

/**
 * The discount this screen last got from the cloud, null without an opt-in. It goes along with
 * each save.
 */
const shownOf = ({ subscription }: PromotionProductRow) => subscription?.discount_percentage ?? null;

/**
 * Undefined means that nothing was saved for this row, so it stays as it is. Null is an answer in
 * its own right: the opt-in was removed.
 */
const withOptIn = (row: PromotionProductRow, subscription?: PromoSubscription | null) =>
  subscription === undefined ? row : { ...row, subscription };

/** What is typed and ticked for one campaign, and the calls that follow from it. */
export function useOptIns(storeId: string, campaign: Campaign, products: readonly PromotionProductRow[]) {
  const scope = { storeId, campaignId: campaign.id };
  const { isOnline } = useNetworkStatus();
  const { can } = usePermission(storeId);
  // By product id. Undefined means untouched and shows the saved discount, while an empty string
  // is a field somebody has emptied.
  const [typed, setTyped] = useState<Record<string, string | undefined>>({});
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const [bulkDiscount, setBulkDiscount] = useState('');
  // The ref stops a second tap that comes before the next render.
  const running = useRef(new Set<string>()).current;
  // A copy of `running` for rendering, since changes to a ref draw nothing.
  const [busyIds, setBusyIds] = useState<ReadonlySet<string>>(new Set());
  // Asks before leaving only while typed text is unsaved and no call is under way.
  useConfirmLeave(busyIds.size === 0 && Object.values(typed).some((text) => text !== undefined));
  // Ticked ids that are not among the present products do not count.
  const chosen = products.filter(({ id }) => selected.has(id));

  // Without `text` the rows go back to showing their saved discount.
  const type = (rows: readonly PromotionProductRow[], text?: string) =>
    setTyped((all) => ({ ...all, ...Object.fromEntries(rows.map(({ id }) => [id, text])) }));
  // `??` and not `||`, so that an emptied field stays empty instead of falling back to the saved
  // discount.
  const textOf = (row: PromotionProductRow) => typed[row.id] ?? String(row.subscription?.discount_percentage ?? '');
  function discountIn(text: string): number | null {
    const discount = readDiscount(text);
    return discount !== null && isDiscountValid(discount, campaign) ? discount : null;
  }

  /** Returns the rows that failed, and why. All show what the cloud has now. */
  async function send(rows: readonly PromotionProductRow[], call: OptInCall) {
    for (const { id } of rows) running.add(id);
    // Copies the whole set, because rows of another call may be running at the same time.
    setBusyIds(new Set(running));
    const outcomes = await subscribeInBatches(rows, call);
    const saved = new Map<string, PromoSubscription | null>();
    // Outcomes are matched to rows by position, so `rows` must keep its order.
    for (const [at, { id }] of rows.entries())
      if (outcomes[at]?.status === 'fulfilled') saved.set(id, outcomes[at].value);
    // If all went well, the answers are written straight into the cached list. After any failure
    // the true state is uncertain, so the list is fetched again.
    if (saved.size < rows.length) await refreshQueries(campaignProductsQuery);
    else await editAnswer(campaignProductsQuery, scope, (all) => all.map((row) => withOptIn(row, saved.get(row.id))));
    // After the cache is up to date, or the old discount would show for a moment. Failed rows keep
    // their text for another try.
    type(rows.filter(({ id }) => saved.has(id)));
    for (const { id } of rows) running.delete(id);
    setBusyIds(new Set(running));
    return rows.flatMap((row, at) =>
      outcomes[at]?.status === 'rejected' ? { row, reason: errorMessage(outcomes[at].reason) } : [],
    );
  }

  async function sendOne(row: PromotionProductRow, call: OptInCall, done: string): Promise<void> {
    if (running.has(row.id)) return;
    const [failure] = await send([row], call);
    if (failure) showErrorToast(`${row.name}: ${failure.reason}`);
    else showSuccessToast(`${row.name} ${done}`);
  }

  const warnOfBounds = () =>
    showWarningToast(
      `Enter a discount from ${campaign.min_discount_percentage}% to ${campaign.max_discount_percentage}%.`,
    );

  /** With the bar's discount; where that is empty, each with its own. */
  const bulk = useAction(async () => {
    // Rows already being sent by their own button are left out, so none is sent twice.
    const rows = chosen.filter(({ id }) => !running.has(id));
    const discountOf = (row: PromotionProductRow) => discountIn(bulkDiscount || textOf(row));
    // One missing or invalid discount stops the whole run before anything is sent.
    if (rows.some((row) => discountOf(row) === null)) return warnOfBounds();
    const failures = await send(rows, (row) => saveOptIn(scope, row.id, Number(discountOf(row)), shownOf(row)));
    // Only the failures stay ticked, ready for a second try. Of five rows with two failures the
    // message says "3 of 5 opted in", and a reason they share is named once.
    setSelected(new Set(failures.map(({ row }) => row.id)));
    if (failures.length === 0) return showSuccessToast(`${counted(rows.length, 'product')} opted in`);
    const reasons = [...new Set(failures.map(({ reason }) => reason))].join(' ');
    showInfo(
      `${rows.length - failures.length} of ${rows.length} opted in`,
      `${reasons} Those that failed are still selected.`,
    );
  });

  // `priceCents` and `isChanged` both rest on a valid discount, so a text out of bounds gives
  // neither a price nor something to save. Editing asks for the right to update where an opt-in
  // exists and to create where none does.
  function stateOf(row: PromotionProductRow) {
    const discountValue = textOf(row);
    const discount = discountIn(discountValue);
    const isSubmitting = busyIds.has(row.id);
    const isIdle = isOnline && !isSubmitting;
    return {
      row,
      campaign,
      discountValue,
      isSubmitting,
      isSelected: selected.has(row.id),
      priceCents: discount === null ? null : computeCampaignPriceCents(row.price_cents, discount),
      isChanged: discount !== null && discount !== row.subscription?.discount_percentage,
      canEdit: isIdle && can('promotions', row.subscription ? 'update' : 'create'),
      canRemove: isIdle && can('promotions', 'delete'),
      // Adds the id if it is absent and takes it out if it is present.
      onToggleSelect: () => setSelected(selected.symmetricDifference(new Set([row.id]))),
      onDiscountChange: (text: string) => type([row], text),
      onSave: () =>
        void (
          discount !== null &&
          sendOne(
            row,
            () => saveOptIn(scope, row.id, discount, shownOf(row)),
            `${row.subscription ? 'updated to' : 'opted in at'} ${discount}%`,
          )
        ),
      // Answers null so that `withOptIn` clears the opt-in in the cached row.
      onRemove: () => void sendOne(row, () => removeOptIn(scope, row.id).then(() => null), 'removed from the campaign'),
    };
  }

  return {
    stateOf,
    selected,
    setSelected,
    isOnline,
    bar: {
      campaign,
      bulkDiscount,
      selectedCount: chosen.length,
      bulkSubmitting: bulk.busy,
      disabled: !isOnline || bulk.busy || !can('promotions', 'create'),
      onBulkDiscountChange: setBulkDiscount,
      // Fills in the ticked rows without sending them, so each can still be adjusted.
      onApplyDiscount: () => (discountIn(bulkDiscount) === null ? warnOfBounds() : type(chosen, bulkDiscount)),
      onOptInSelected: () => void bulk.run(),
      onClearSelection: () => setSelected(new Set()),
    },
  };
}

export type OptIns = ReturnType<typeof useOptIns>;
export type ProductState = ReturnType<OptIns['stateOf']>;
