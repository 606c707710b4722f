import { useState } from 'react';
import { NotedMap, useKept } from '#features/shared/use-kept.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import type { SavedStep } from '#services/bayloft/live-types.ts';
import { type BayloftProduct, byId, qtyAt } from '#services/bayloft/model.ts';
import { todayDateValue } from '#services/bayloft/receive-lines.ts';
import {
  type BayloftTransferLine,
  distinctPlaceId,
  emptyTransferLine,
  firstTransferError,
  flattenTransferLines,
  linesOfPlace,
  nextTransferLineKey,
  transferLineBaseQty,
  transferSavedMessage,
} from '#services/bayloft/transfer-lines.ts';
import { showSuccessToast, useAction, useOnShown } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { mayLeaveOut } from '../kit/leave-out-lines.ts';
import { useFollowedLink } from '../use-followed-link.ts';

interface Ends {
  fromId?: string;
  toId?: string;
}

interface TransferPaper {
  /** From the first try on: it is the same paper without its first line. */
  key?: string;
  ends: Ends;
  /** The day on which they were chosen. */
  day?: string;
  /** The newest first. */
  lines: readonly BayloftTransferLine[];
  /** Goods may have left the source before the answer was lost, and only this leads them on to their place. */
  progress: [string, SavedStep][];
  /** The link under which the lines were typed. */
  link?: string;
}

const BLANK: TransferPaper = { ends: {}, lines: [], progress: [] };

/** The transfer that is being typed. Its usual way is from the first warehouse that has the goods to the floor. */
export function useTransfer() {
  const { products, locations, balances, saveTransfer } = useBayloft();
  const [paper, setPaper] = useKept('transfer', BLANK);
  const [refusal, setRefusal] = useState<string | null>(null);
  const { ends: chosen, lines } = paper;
  const setEnds = (ends: Ends) => setPaper((paper) => ({ ...paper, ends, day: todayDateValue() }));
  function setLines(next: (lines: TransferPaper['lines']) => TransferPaper['lines']): void {
    setRefusal(null);
    setPaper((paper) => ({ ...paper, lines: next(paper.lines) }));
  }

  // The way of yesterday's transfer must not pass for today's.
  useOnShown(() => {
    if (lines.length + paper.progress.length === 0 && paper.day !== todayDateValue()) setPaper(BLANK);
  });

  const ids = locations.map(({ id }) => id);
  function wayOf({ fromId, toId }: Ends, productId = '') {
    const warehouses = locations.filter(({ id, locationType }) => locationType === 'warehouse' && id !== toId);
    const usual = warehouses.find(({ id }) => qtyAt(balances, productId, id) > 0) ?? warehouses[0];
    const source = fromId ?? distinctPlaceId(ids, toId ?? '', usual?.id);
    // A chosen place that has gone is refused, never replaced by another.
    return [byId(locations, source), byId(locations, distinctPlaceId(ids, source, toId))] as const;
  }
  const [from, to] = wayOf(chosen, lines.at(-1)?.productId);

  function add(product?: BayloftProduct): string {
    const known = lines.find(({ productId }) => productId === (product?.id ?? ''));
    if (known) return known.key;
    const line = emptyTransferLine(nextTransferLineKey(), product?.id, products);
    const [from, to] = wayOf(chosen, lines.at(-1)?.productId ?? product?.id);
    setRefusal(null);
    // From here on the way stays, whatever a reload makes of the list of places.
    setPaper(({ ends, lines, ...paper }) => ({
      ...paper,
      day: todayDateValue(),
      ends: { fromId: ends.fromId ?? from?.id, toId: ends.toId ?? to?.id },
      lines: [line, ...lines],
    }));
    return line.key;
  }

  const params = useRouteParams();
  const link = `${params.productId}:${params.fromPlaceId}:${params.toPlaceId}`;
  function follow(): void {
    setPaper((paper) => ({ ...paper, link }));
    const product = byId(products, params.productId);
    if (product) add(product);
    const [fromId, toId] = [params.fromPlaceId, params.toPlaceId].map((id) => byId(locations, id)?.id);
    const [source] = wayOf({ fromId, toId }, product?.id);
    if (fromId || toId) setEnds({ fromId: source?.id, toId });
    // What is unsold goes back, and what stays on the van is taken off the list.
    if (lines.length === 0 && source?.id === fromId && source?.locationType === 'agent_bag')
      setLines(() => linesOfPlace(products, balances, source.id));
  }
  // A reload repeats the link that the lines were typed under.
  const forgetLink = useFollowedLink(link, follow, lines.length > 0 ? paper.link : null);

  function startAnew(): void {
    forgetLink();
    setPaper(({ ends, day }) => ({ ...BLANK, ends, day }));
    setRefusal(null);
  }

  const save = useAction(async () => {
    const [fromPlaceId, toPlaceId] = [from?.id ?? '', to?.id ?? ''];
    const inOrder = lines.toReversed();
    // After a try that went unanswered, the goods may have left the source already.
    const known = paper.progress.length > 0 ? undefined : balances;
    const problem = firstTransferError(inOrder, fromPlaceId, toPlaceId, products, known);
    setRefusal(problem);
    if (problem || !(await mayLeaveOut(inOrder, products, transferLineBaseQty))) return;
    const entries = flattenTransferLines(inOrder, products);
    const { key = inOrder[0]?.key } = paper;
    setPaper((paper) => ({ ...paper, key }));
    const progress = new NotedMap(paper.progress, (progress) => setPaper((paper) => ({ ...paper, progress })));
    const result = await saveTransfer({ key, fromPlaceId, toPlaceId, lines: entries, progress });
    if (!result.ok) return setRefusal(result.reason);
    const productNames = entries.map(({ productId }) => byId(products, productId)?.name ?? '');
    showSuccessToast(transferSavedMessage({ fromName: from?.name, toName: to?.name, productNames }));
    startAnew();
  });

  return { from, to, setEnds, lines, setLines, add, refusal, setRefusal, startAnew, save };
}
