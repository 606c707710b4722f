/*
 * Fetches a business's price corrections from the cloud and shows them to a role that may see
 * them, either in a sheet at once or behind a banner. The effect fills `groups` only after it has
 * claimed the notice for that business, and gives the claim back on cleanup. An empty `groups`
 * hides both forms, so closing comes down to emptying it and noting the dismissal for the session.
 */
import { useEffect, useState } from 'react';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { attempt } from '#lib/attempt.ts';
import { formatPrice } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { errorMessage } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { isOnline } from '#platform/network.ts';
import {
  canSeePriceReview,
  claimPriceNotice,
  dismissPriceReviewForSession,
  groupCorrections,
  isPriceReviewDismissed,
  type PriceCorrectionGroup,
  releasePriceNotice,
} from '#services/catalog/price-review.ts';
import { acknowledgeMerchantPriceCorrections, getMerchantPriceCorrections } from '#services/cloud/business/catalogs.ts';
import { useSessionLockStore } from '#state/session-lock-store.ts';
import { Banner, Button, Card, Sheet, Stack, showInfo, Text, useAction } from '#ui/index.ts';
import { priceUpdateHref } from './catalog-links.ts';

/**
 * With `packOf` 12 and the unit 'Bottle' the hint reads 'a pack of 12, not one bottle'; without a
 * unit name the word 'unit' fills in. The old prices of a group must differ from each other, since
 * the amount is their key.
 */
function Correction({ productName, unitName, unitPriceCents, oldPrices, packOf }: PriceCorrectionGroup) {
  const currency = useBusinessCurrency();
  return (
    <Card>
      <Stack gap="xs">
        <Text weight="semiBold" lines={1}>
          {productName}
        </Text>
        <p>
          {unitName || 'Unit'} price now: <b className="num">{formatPrice(unitPriceCents, currency)}</b>
        </p>
        {oldPrices.map(({ label, cents }) => (
          <Text key={cents} variant="sm" tone="muted">
            {label}: <s>{formatPrice(cents, currency)}</s>
          </Text>
        ))}
        {packOf && (
          <Text variant="sm" tone="neutral">
            <i>
              The old price looks like a pack of {packOf}, not one {unitName?.toLowerCase() || 'unit'}.
            </i>
          </Text>
        )}
      </Stack>
    </Card>
  );
}

interface NoticeProps {
  merchantId: string | null | undefined;
  role: string | null | undefined;
  /** Waits in a banner until it is asked for, where the page was opened for something else. */
  quiet?: boolean;
}

/** Tells an owner, once, of the prices that the cloud has corrected. */
export function PriceCorrectionNotice({ merchantId, role, quiet = false }: NoticeProps) {
  // `quiet` is read at mount only; changing it later neither opens nor closes the notice.
  const [isOpen, setOpen] = useState(!quiet);
  const [groups, setGroups] = useState<PriceCorrectionGroup[]>([]);
  // A sheet that opens by itself would come to lie over the lock.
  const isLocked = useSessionLockStore((state) => state.isLocked);
  const maySee = canSeePriceReview(role);

  useEffect(() => {
    if (!merchantId || !maySee || isPriceReviewDismissed(merchantId)) return;
    // Both flags belong to one run of the effect, so a late answer for a former business cannot
    // fill the list of the next.
    let [wanted, claimed] = [true, false];
    void attempt('[catalog] Could not read the price corrections:', async () => {
      // Offline, the run ends without a claim or a dismissal, so a later mount can ask again.
      if (!(await isOnline())) return;
      const found = groupCorrections((await getMerchantPriceCorrections(merchantId)).items);
      // The claim stands last because it changes shared state: it is not made if this run was
      // cleaned up, nothing was found, or the notice was dismissed while the request ran.
      claimed = wanted && found.length > 0 && !isPriceReviewDismissed(merchantId) && claimPriceNotice(merchantId);
      if (claimed) setGroups(found);
    });
    return () => {
      wanted = false;
      // Only the run that got the claim releases it; otherwise it would free a claim held by
      // another.
      if (claimed) releasePriceNotice(merchantId);
      setGroups([]);
    };
  }, [merchantId, maySee]);

  // Tells the cloud nothing; that is left to `acknowledge`.
  function close(): void {
    if (merchantId) dismissPriceReviewForSession(merchantId);
    setGroups([]);
  }

  // The cloud comes first: if it cannot be told, the sheet keeps its corrections and either button
  // can be pressed again.
  const acknowledge = useAction(async (thenUpdate: boolean) => {
    if (!merchantId) return;
    try {
      await acknowledgeMerchantPriceCorrections(merchantId);
    } catch (error) {
      return showInfo('Could not save', errorMessage(error, 'Try again.'));
    }
    close();
    // `close` has already asked for an empty list, but this closure still sees the `groups` of its
    // own render, so the product ids are there.
    if (thenUpdate) router.push(priceUpdateHref(groups.map(({ productId }) => productId)));
  });

  if (groups.length > 0 && !isOpen) {
    return (
      <Banner
        icon="pricetags-outline"
        title="We corrected some prices"
        action={<Button size="sm" variant="secondary" title="See them" onPress={() => setOpen(true)} />}
      >
        {counted(groups.length, 'product')} had two different prices saved.
      </Banner>
    );
  }
  return (
    <Sheet
      visible={groups.length > 0 && !isLocked}
      title="We corrected some prices"
      busy={acknowledge.busy}
      onClose={close}
      footer={
        <>
          <Button variant="ghost" title="Got it" disabled={acknowledge.busy} onPress={() => acknowledge.run(false)} />
          <Button title="Update prices" loading={acknowledge.busy} onPress={() => acknowledge.run(true)} />
        </>
      }
    >
      <Stack>
        <Text as="p" tone="neutral">
          Prices now come from one place: each unit's own price. {counted(groups.length, 'product')} had two different
          prices saved. We kept the unit price, or your latest price edit where it was a small change. If a price below
          is wrong, fix it under Update prices.
        </Text>
        {groups.map((group) => (
          <Correction key={group.productId} {...group} />
        ))}
      </Stack>
    </Sheet>
  );
}
