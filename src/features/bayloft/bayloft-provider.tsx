/*
 * Holds the stock snapshot, the place selection and the open count for the screens below it, and
 * gives them the commands that change stock. The commands built on run wait for loaded stock,
 * dispatch, and then either hold the snapshot that came back or ask for a reload. They report
 * failure as a result with ok false and a reason, so callers must check the result. The count
 * draft is kept apart from the snapshot and reaches the stock only through postCount.
 */
import { createContext, type ReactNode, use, useState } from 'react';
import { useKept } from '#features/shared/use-kept.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { recordMeaningfulActivity } from '#services/auth/session/activity.ts';
import { dispatchLiveCommand, renameLocation, saveReturn } from '#services/bayloft/live-service.ts';
import type {
  BayloftLiveCommand,
  BayloftSaveResult,
  BulkOpeningRow,
  CountDraft,
  OpeningInput,
  ReceiveInput,
  ReturnInput,
  TransferInput,
} from '#services/bayloft/live-types.ts';
import { byId, type StockQtyFilter } from '#services/bayloft/model.ts';
import { normalizeCountBaseQty, wholeQty } from '#services/bayloft/pack-quantities.ts';
import { reconcileStockPlaceSelection } from '#services/bayloft/place-selection.ts';
import { useSnapshot } from './use-snapshot.ts';

/** `id` and `begunAt` are missing in one of an earlier version. */
type OpenCount = Omit<CountDraft, 'posted'> & { begunAt?: string; posted?: string[] };

const STILL_LOADING = { ok: false, reason: 'Store stock is still loading.' } as const;

function usePlaceSelection(locationIds: string[]) {
  const [selectedPlaceIds, setSelectedPlaceIds] = useState<string[]>([]);
  const [known, setKnown] = useState('');
  // Adjusted during render and not in an effect, so React starts over with the new selection
  // before it draws the children. Recording the ids is what ends the repetition. With "a" and "b"
  // the key is "a,b"; an empty list equals the initial '' and changes nothing. The last argument
  // is false for the first list and true for later ones.
  if (known !== locationIds.join()) {
    setKnown(locationIds.join());
    setSelectedPlaceIds(reconcileStockPlaceSelection(locationIds, selectedPlaceIds, known !== '').ids);
  }
  return { selectedPlaceIds, setSelectedPlaceIds };
}

function useBayloftValue() {
  const { context, hydrate, whenLoaded, isFresh, hasFirstLook, snapshot, reload, hold } = useSnapshot();
  const [stockQtyFilter, setStockQtyFilter] = useState<StockQtyFilter>('all');
  const [countDraft, setCountDraft] = useKept<OpenCount | null>('count', null);

  async function run(command: BayloftLiveCommand): Promise<BayloftSaveResult> {
    recordMeaningfulActivity();
    // What whenLoaded returns is used below in place of this render's context and snapshot, which
    // may be older by the time the wait ends. Without a store there is no wait.
    const loaded = context.storeId ? await whenLoaded() : null;
    if (!loaded) return STILL_LOADING;
    try {
      const outcome = await dispatchLiveCommand(loaded.context, loaded.snapshot, command);
      // A snapshot that comes with the outcome is shown directly; otherwise the stock has to be
      // read again.
      if (outcome.snapshot) hold(outcome.snapshot);
      else reload();
      return outcome.result;
    } catch (error) {
      return { ok: false, reason: errorMessage(error, 'Could not save stock.') };
    }
  }

  async function postCount(
    postedBy: string,
    countedBy = '',
    counted?: CountDraft['counted'],
    times?: Pick<CountDraft, 'countedAt' | 'heardAt'>,
  ) {
    if (!countDraft) return { ok: false, reason: 'Start a count first.' } as const;
    // The same Set goes into the command and is read again afterwards, so whatever was added to it
    // on the way survives a failure. A draft without a list starts with an empty Set.
    const posted = new Set(countDraft.posted);
    // A blank name keeps the one in the draft, and without counted the draft's quantities are
    // used. The times come last, so they override those of the draft.
    const draft = {
      ...countDraft,
      posted,
      countedBy: countedBy.trim() || countDraft.countedBy,
      counted: counted ?? countDraft.counted,
      ...times,
    };
    const result = await run({ kind: 'count', draft, postedBy });
    // Success closes the count. After a failure the draft stays open with the posted list stored
    // as an array; the updater starts from the current draft, so quantities typed while saving are
    // not lost.
    setCountDraft((draft) => (draft && !result.ok ? { ...draft, posted: [...posted] } : null));
    return result;
  }

  function setCountQty(productId: string, quantity: number): void {
    const product = byId(snapshot.products, productId);
    const value = product ? normalizeCountBaseQty(product, quantity) : wholeQty(quantity);
    // An unchanged quantity returns the same draft object, so nothing new is stored or drawn for
    // it.
    setCountDraft((draft) =>
      draft && draft.counted[productId] !== value
        ? { ...draft, counted: { ...draft.counted, [productId]: value } }
        : draft,
    );
  }

  function removeCountProduct(productId: string): void {
    setCountDraft((draft) => {
      if (!draft) return draft;
      // Takes the key out altogether. A quantity of 0 would be different: it stays in the draft as
      // a product counted and found to be none.
      const { [productId]: _removed, ...counted } = draft.counted;
      return { ...draft, counted };
    });
  }

  return {
    ...snapshot,
    ...usePlaceSelection(snapshot.locations.map(({ id }) => id)),
    can: context.can,
    hydrate,
    isFresh,
    hasFirstLook,
    reload,
    stockQtyFilter,
    setStockQtyFilter,
    countDraft,
    // Replaces any open draft with an empty one under a new id. A blank name falls back to the
    // actor's.
    startCount: (placeId: string, countedBy = '') =>
      setCountDraft({
        id: newSyncUuid(),
        placeId,
        countedBy: countedBy.trim() || context.actorName,
        counted: {},
        begunAt: nowIso(),
      }),
    setCountQty,
    removeCountProduct,
    clearCount: () => setCountDraft(null),
    postCount,
    saveOpening: (input: OpeningInput) => run({ kind: 'opening', input }),
    saveBulkOpening: (input: readonly BulkOpeningRow[]) => run({ kind: 'bulkOpening', input }),
    saveReceive: (input: ReceiveInput) => run({ kind: 'receive', input }),
    saveTransfer: (input: TransferInput) => run({ kind: 'transfer', input }),
    saveReturn: async (_input: ReturnInput): Promise<BayloftSaveResult> => saveReturn(),
    renameLocation: async (placeId: string, _name: string) => renameLocation(byId(snapshot.locations, placeId)),
  };
}

const BayloftContext = createContext<ReturnType<typeof useBayloftValue> | null>(null);

/** The layout of every Bayloft screen: they share one snapshot and one count. */
export function BayloftProvider({ children }: { children: ReactNode }) {
  return <BayloftContext value={useBayloftValue()}>{children}</BayloftContext>;
}

/**
 * The context defaults to null, so use outside the provider fails at once with a clear message,
 * not later on a missing field.
 */
export function useBayloft() {
  const value = use(BayloftContext);
  if (!value) throw new Error('useBayloft must be used within BayloftProvider');
  return value;
}
