import { useState } from 'react';
import { useRouteParams } from '#features/shell/navigation.tsx';
import type { SaveProgress } from '#services/bayloft/live-types.ts';
import { type BayloftProduct, byId } from '#services/bayloft/model.ts';
import {
  type BayloftTransferLine,
  distinctPlaceId,
  emptyTransferLine,
  firstTransferError,
  flattenTransferLines,
  nextTransferLineKey,
  transferSavedMessage,
} from '#services/bayloft/transfer-lines.ts';
import { showSuccessToast, useAction } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { useFollowedLink } from '../use-followed-link.ts';

/** The transfer that is being typed. Its usual way is from the first warehouse to the floor. */
export function useTransfer() {
  const { products, locations, balances, saveTransfer } = useBayloft();
  const [chosen, setEnds] = useState<{ fromId?: string; toId?: string }>({});
  const [lines, setLines] = useState<readonly BayloftTransferLine[]>([]);
  const [progress, setProgress] = useState<SaveProgress>(() => new Map());
  const [refusal, setRefusal] = useState<string | null>(null);

  const ids = locations.map(({ id }) => id);
  const warehouse = locations.find(({ locationType }) => locationType === 'warehouse');
  const fromId = chosen.fromId ?? distinctPlaceId(ids, chosen.toId ?? '', warehouse?.id);
  // A chosen place that has gone is refused, never replaced by another.
  const [from, to] = [byId(locations, fromId), byId(locations, distinctPlaceId(ids, fromId, chosen.toId))];

  function add(product?: BayloftProduct): string {
    const known = lines.find(({ productId }) => productId === (product?.id ?? ''));
    if (known) return known.key;
    const line = emptyTransferLine(nextTransferLineKey(), product?.id, products);
    setLines((lines) => [line, ...lines]);
    // From here on the way stays, whatever a reload makes of the list of places.
    setEnds((ends) => ({ fromId: ends.fromId ?? from?.id, toId: ends.toId ?? to?.id }));
    return line.key;
  }

  const params = useRouteParams();
  const link = `${params.productId}:${params.fromPlaceId}:${params.toPlaceId}`;
  const forgetLink = useFollowedLink(link, () => {
    const product = byId(products, params.productId);
    if (product) add(product);
    const [fromId, toId] = [params.fromPlaceId, params.toPlaceId].map((id) => byId(locations, id)?.id);
    if (fromId || toId) setEnds({ fromId, toId });
  });

  function startAnew(): void {
    forgetLink();
    setLines([]);
    setProgress(new Map());
    setRefusal(null);
  }

  const save = useAction(async () => {
    const [fromPlaceId, toPlaceId] = [from?.id ?? '', to?.id ?? ''];
    const inOrder = lines.toReversed();
    // After a try that went unanswered, the goods may have left the source already.
    const known = progress.size > 0 ? undefined : balances;
    const problem = firstTransferError(inOrder, fromPlaceId, toPlaceId, products, known);
    setRefusal(problem);
    if (problem) return;
    const entries = flattenTransferLines(inOrder, products);
    const result = await saveTransfer({ key: inOrder[0]?.key, fromPlaceId, toPlaceId, lines: entries, progress });
    if (!result.ok) return setRefusal(result.reason);
    const productNames = entries.map(({ productId }) => byId(products, productId)?.name ?? '');
    showSuccessToast(transferSavedMessage({ fromName: from?.name, toName: to?.name, productNames }));
    startAnew();
  });

  return { from, to, setEnds, lines, setLines, add, refusal, setRefusal, startAnew, save };
}
