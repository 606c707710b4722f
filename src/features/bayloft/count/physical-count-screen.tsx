/*
 * Draws the sheet on which a stock count is typed, and posts it. The place, the lines and the
 * functions that change them come from `useCount`; the sheet and its cards call those functions
 * and draw whatever lines come back. The figures above the sheet are worked out from the same
 * lines at each render, so they follow the typing. Posting asks about withdrawn goods first, then
 * hands quantities, times and both names to `postCount`, and empties the sheet only once that has
 * answered ok.
 */
import { useMemo, useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useKept } from '#features/shared/use-kept.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { numberText } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import {
  countBaseUnitsTotal,
  countedMapFromLines,
  countLineVariance,
  countProductOf,
  countTimesFromLines,
  firstCountError,
  recordedThen,
} from '#services/bayloft/count-lines.ts';
import { byId, formatGhs, qtyAt } from '#services/bayloft/model.ts';
import { COUNT_OFFLINE_REASON, countDeniedReason } from '#services/bayloft/post-count.ts';
import {
  Banner,
  Button,
  FORM_SCREEN_SETTINGS_MAX_WIDTH,
  OfflineNotice,
  PageStats,
  SelectField,
  StatusBadge,
  TextField,
  useAction,
  useResponsive,
} from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftBanner, BayloftScreen, toastStockSaved } from '../kit/bayloft-screen.tsx';
import { PrimaryButton } from '../kit/controls.tsx';
import { mayLeaveOutGone } from '../kit/leave-out-lines.ts';
import { LineSheet, RefusalNote } from '../kit/line-sheet.tsx';
import { placeOptions, productOptions } from '../kit/options.ts';
import { CountLineCard } from './count-line-card.tsx';
import { useCount } from './use-count.ts';

export function PhysicalCountScreen() {
  const { products, locations, balances, actorName, can, postCount } = useBayloft();
  const { isOnline } = useNetworkStatus();
  const { isMobile } = useResponsive();
  const { placeId, lines, ...count } = useCount();
  // Null means that nobody has typed a name, and the field then shows `actorName`. An emptied
  // field holds '' and stays empty, since `??` replaces only null and undefined.
  const [helper, setHelper] = useKept<string | null>('counted-by', null);
  const countedBy = helper ?? actorName;
  const [refusal, setRefusal] = useState<string | null>(null);
  const seesCost = useSeesCost();
  const place = byId(locations, placeId);
  // Stays undefined while no place is found, so a missing place by itself counts as no denial
  // here.
  const denied = place && countDeniedReason(can, place);
  const catalog = useMemo(() => productOptions(products, balances, placeId, 'on hand'), [products, balances, placeId]);

  // The order matters: each early return leaves lines and helper as they were, so the user can
  // correct the sheet and post again. The helper's name and the lines are cleared only after a
  // result that is ok.
  const post = useAction(async () => {
    setRefusal(null);
    if (!(await mayLeaveOutGone(lines, products))) return;
    // The lines stand newest first, so they are turned round to be handed over in the order they
    // were added. `toReversed` makes a copy; an in-place `reverse` would turn the sheet itself.
    const counted = countedMapFromLines(lines.toReversed(), products);
    const result = await postCount(actorName, countedBy, counted, countTimesFromLines(lines));
    if (!result.ok) return setRefusal(result.reason);
    toastStockSaved(`count on ${place?.name}`);
    // Back to null, so that the next count starts under the name of whoever is signed in and not
    // under the last helper's.
    setHelper(null);
    // Last, because it clears the posted lines, which are the only copy of the typed work on this
    // screen.
    count.finish();
  });

  // A signed sum at cost, so short and over offset each other: a variance of -2 at a unit cost of
  // 5 adds -10, one of +1 at 10 adds 10, and the two together show 0. The figure is shown only to
  // those who may see cost.
  const varianceGhs = sumBy(lines, (line) => {
    const product = countProductOf(line, products);
    const since = count.movedSince(line);
    // A line without a known product has no cost to reckon with, and one whose goods carry a
    // `recountedAt` is left out of the sum as well.
    if (!product || since?.recountedAt) return 0;
    // The balance is the present one, so it goes in together with what has moved since the line
    // was counted. Comparing with the bare balance would show later movements as a variance.
    const recorded = recordedThen(line, qtyAt(balances, product.id, placeId), since);
    return countLineVariance(product, line, recorded).varianceQty * product.unitCostGhs;
  });

  // A denial closes the sheet to new lines and disables posting, while a line error only disables
  // posting. Changing the place goes through `startOver`, which may ask first, so the select keeps
  // its old value if the user declines.
  return (
    <BayloftScreen
      keepSubtitle
      subtitle="Type what lies there. “Post Stock Reconciliation” saves it: the stock on record becomes what you counted."
      early={count.early}
      maxWidth={FORM_SCREEN_SETTINGS_MAX_WIDTH}
      headerActionsEnd={isMobile ? undefined : <StatusBadge label="AUDIT" />}
      footer={
        <>
          <RefusalNote reason={lines.length > 0 ? refusal : null} onDismiss={() => setRefusal(null)} />
          <Button
            size="lg"
            variant="secondary"
            title="Discard"
            disabled={post.busy || lines.length === 0}
            onPress={() => void count.startOver(placeId)}
          />
          <PrimaryButton
            label="Post Stock Reconciliation"
            disabled={Boolean(denied || firstCountError(lines, products))}
            loading={post.busy}
            onPress={post.run}
          />
        </>
      }
    >
      {denied && <BayloftBanner message={denied} />}
      <OfflineNotice when={!denied && !isOnline && place?.locationType !== 'floor'}>
        {COUNT_OFFLINE_REASON}
      </OfflineNotice>
      {count.staleSince && (
        <Banner
          tone="warning"
          title={`This count was begun on ${formatStoreDateTime(count.staleSince)}.`}
          action={
            <Button size="sm" variant="outline" title="Start over" onPress={() => void count.startOver(placeId)} />
          }
        />
      )}
      <PageStats
        items={[
          { label: 'Units counted', value: numberText(countBaseUnitsTotal(lines, products)) },
          { label: 'Audited items', value: String(lines.filter(({ productId }) => productId).length) },
          ...(seesCost ? [{ label: 'Variance', value: formatGhs(varianceGhs), hint: 'Short or over, at cost' }] : []),
        ]}
      />
      <LineSheet
        heading="Audited items"
        columns={['Audited Item', 'Physical Shelf Count', 'System Recorded Balance']}
        busy={post.busy}
        closed={Boolean(denied)}
        onAdd={count.add}
        header={
          <>
            <SelectField
              label="Count on"
              options={placeOptions(locations)}
              value={placeId}
              onChange={(id) => void count.startOver(id)}
            />
            <TextField label="Counted by" value={countedBy} onChange={setHelper} />
            <TextField label="Posted by" readOnly tabIndex={-1} value={actorName} onChange={() => {}} />
          </>
        }
      >
        {lines.map((line, index) => (
          <CountLineCard
            key={line.key}
            line={line}
            index={index}
            catalog={catalog}
            systemQty={qtyAt(balances, line.productId, placeId)}
            since={count.movedSince(line)}
            picked={count.pickedOf(line)}
            onChange={count.change}
            onRemove={() => count.remove(line)}
            onPickProduct={(productId) => count.pick(line, productId)}
          />
        ))}
      </LineSheet>
    </BayloftScreen>
  );
}
