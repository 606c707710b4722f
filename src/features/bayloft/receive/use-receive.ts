import { useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { NotedMap, useKept } from '#features/shared/use-kept.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { readNextInvoiceRef } from '#services/bayloft/invoice-ref.ts';
import type { SavedStep } from '#services/bayloft/live-types.ts';
import type { BayloftProduct, BayloftSupplier } from '#services/bayloft/model.ts';
import {
  applyReceiveProduct,
  defaultInvoiceRef,
  firstReceiveError,
  flattenReceiveLines,
  inheritReceivePlace,
  nextReceiveLineKey,
  type ReceiveLine,
  receivedAtFromDate,
  receiveLineBaseQty,
  receiveLineFromPrevious,
  todayDateValue,
} from '#services/bayloft/receive-lines.ts';
import {
  buildReceiveReceiptFromLines,
  type ReceiveReceipt,
  receiveSavedMessage,
} from '#services/bayloft/receive-receipt.ts';
import { showSuccessToast, useAction, useOnShown } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { mayLeaveOut } from '../kit/leave-out-lines.ts';

interface DeliveryPaper {
  /** From the first try on. */
  key?: string;
  supplierId: string;
  invoiceRef?: string;
  date?: string;
  placeId?: string;
  /** The link under which the place was chosen. A newer one names another place. */
  linkedPlaceId?: string;
  typedOn?: string;
  /** The newest first. */
  lines: readonly ReceiveLine[];
  progress: [string, SavedStep][];
}

const BLANK: DeliveryPaper = { supplierId: '', lines: [], progress: [] };

/** The delivery that is being typed. */
export function useReceive(suppliers: BayloftSupplier[], onSaved: (receipt: ReceiveReceipt) => void) {
  const { products, locations: places, actorName, saveReceive } = useBayloft();
  const seesCost = useSeesCost();
  const linkedPlaceId = useRouteParams().placeId;
  const [paper, setPaper] = useKept('receive', BLANK);
  const [refusal, setRefusal] = useState<string | null>(null);
  // Today's, also on a till that has been open since yesterday.
  const nextRef = useLocalQuery((db) => readNextInvoiceRef(db), []).data ?? defaultInvoiceRef();
  const { supplierId, invoiceRef = nextRef, date = todayDateValue() } = paper;
  const linkIsNews = linkedPlaceId !== undefined && linkedPlaceId !== paper.linkedPlaceId;
  // A chosen place that has gone is refused, never replaced by the floor.
  const placeId = (linkIsNews ? linkedPlaceId : paper.placeId) || places[0]?.id || '';
  const lines = inheritReceivePlace(paper.lines, placeId);

  function write(fields: (paper: DeliveryPaper) => Partial<DeliveryPaper>): void {
    setRefusal(null);
    setPaper((paper) => ({ ...paper, placeId, linkedPlaceId, typedOn: todayDateValue(), ...fields(paper) }));
  }
  const change = (fields: Partial<DeliveryPaper>) => write(() => fields);
  const setLines = (next: (lines: DeliveryPaper['lines']) => DeliveryPaper['lines']) =>
    write(({ lines }) => ({ lines: next(lines) }));
  // A supplier or a day that was chosen yesterday, and led to nothing, must not pass for today's.
  useOnShown(() => {
    const isOld = ({ typedOn }: DeliveryPaper) => typedOn !== todayDateValue();
    // A new supplier may have been chosen in this same moment.
    if (paper.lines.length + paper.progress.length === 0 && isOld(paper))
      setPaper((paper) => (isOld(paper) ? BLANK : paper));
  });

  function add(product?: BayloftProduct): string {
    const known = paper.lines.find(({ productId }) => productId === (product?.id ?? ''));
    if (known) return known.key;
    const line = applyReceiveProduct(receiveLineFromPrevious(paper.lines[0], nextReceiveLineKey()), product);
    setLines((lines) => [line, ...lines]);
    return line.key;
  }

  const save = useAction(async () => {
    const problem = firstReceiveError(lines, products, places, supplierId);
    setRefusal(problem);
    if (problem || !(await mayLeaveOut(lines, products, receiveLineBaseQty))) return;
    const receivedAt = receivedAtFromDate(date);
    // In the order of the delivery note; the screen has the newest line on top.
    const inOrder = lines.toReversed();
    const { key = inOrder[0]?.key } = paper;
    // A second try is the same paper, whatever came in or was taken off meanwhile, also after midnight.
    change({ key, invoiceRef, date });
    const entries = flattenReceiveLines(inOrder, products, supplierId);
    const progress = new NotedMap(paper.progress, (progress) => change({ progress }));
    const result = await saveReceive({ key, lines: entries, referenceNumber: invoiceRef, receivedAt, progress });
    if (!result.ok) return setRefusal(result.reason);

    const saved = { id: result.id, invoiceRef, receivedAt, actor: actorName, headerSupplierId: supplierId };
    const receipt = buildReceiveReceiptFromLines({ ...saved, lines: inOrder, products, places, suppliers, seesCost });
    const supplierNames = receipt.lines.map(({ supplierName }) => supplierName);
    const placeNames = receipt.lines.map(({ placeName }) => placeName);
    showSuccessToast(receiveSavedMessage({ invoiceRef, supplierNames, placeNames }));
    setPaper(BLANK);
    onSaved(receipt);
  });

  function startAnew(): void {
    setPaper(BLANK);
    setRefusal(null);
  }

  return { supplierId, invoiceRef, date, placeId, lines, setLines, change, add, save, refusal, setRefusal, startAnew };
}
