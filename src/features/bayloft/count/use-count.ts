/*
 * Holds the lines of a stock count and mirrors their quantities into the provider's draft. The
 * kept lines are the source; what the hook returns is derived from them at each render, with
 * present stock filled in for lines not yet counted. Edits go to both sides: the lines are set,
 * and `note` writes the quantity in base units to the draft. A draft has to be started before a
 * quantity is noted in it, which `begin` and `add` see to. The hook also follows links that name a
 * place and a product, and tells when a count is left over from another day.
 */
import { useEffectEvent, useState } from 'react';
import { useKept } from '#features/shared/use-kept.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { localDateString } from '#lib/dates.ts';
import { useAddress } from '#platform/navigation.ts';
import {
  applyCountProduct,
  COUNT_DUPLICATE_MESSAGE,
  type CountLine,
  countHasProduct,
  countLineBaseQty,
  countProductOf,
  countTimesFromLines,
  emptyCountLine,
  nextCountLineKey,
} from '#services/bayloft/count-lines.ts';
import { type BayloftProduct, byId, qtyAt } from '#services/bayloft/model.ts';
import { readPickedGoods } from '#services/inventory/picked-goods.ts';
import { readMovedSince } from '#services/inventory/since-count.ts';
import { confirm, showWarningToast, useOnShown } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { useFollowedLink } from '../use-followed-link.ts';

/**
 * One shared array, so that an empty sheet keeps the same reference from render to render.
 */
const NO_LINES: readonly CountLine[] = [];

/** The lines of the count, kept in step with the provider's draft. */
export function useCount() {
  const bayloft = useBayloft();
  const { products, locations, balances, storeId, countDraft } = bayloft;
  const [keptLines, setLines] = useKept('count-lines', NO_LINES);
  const [chosenPlaceId, setPlaceId] = useState<string>();
  const isBegun = keptLines.length > 0;
  // While there are lines the draft's place wins, since the quantities were typed for that place.
  // Without lines it is the chosen place, then the first location, and '' when there are no
  // locations.
  const placeId = (isBegun ? countDraft?.placeId : undefined) ?? chosenPlaceId ?? locations[0]?.id ?? '';

  // `at` is there for `startOver`, which needs the stock of a place that is not yet the current
  // one.
  const withProduct = (line: CountLine, product: BayloftProduct | undefined, at = placeId) =>
    applyCountProduct(line, product, qtyAt(balances, product?.id ?? '', at));

  // A line not yet counted is filled in afresh from present products and balances. Once it has a
  // `countedAt` it is left as typed, so later stock changes cannot alter what was counted.
  const lines = keptLines.map((line) => {
    const product = countProductOf(line, products);
    return product && line.countedAt === null ? withProduct(line, product) : line;
  });

  const place = byId(locations, placeId);
  const { countedAt, shownAt } = countTimesFromLines(lines);
  // Where a product has both times, `shownAt` wins, as it is spread last.
  const times = { ...countedAt, ...shownAt };
  // `times` is a new object at each render, so its JSON text stands in the dependencies: the query
  // runs again when a time changes, not merely because of a render.
  const { data: moved } = useLocalQuery(
    async (db) => place && readMovedSince(storeId, place, times, db),
    [storeId, place?.id, JSON.stringify(times)],
  );
  const movedSince = ({ productId }: CountLine) => moved?.get(productId);
  const isFloor = place?.locationType === 'floor';
  const { data: picked } = useLocalQuery(
    async (db) => (isFloor ? readPickedGoods(storeId, db) : null),
    [storeId, isFloor],
  );
  const pickedOf = ({ productId }: CountLine) => picked?.get(productId) ?? 0;

  // Takes the line as it will be, because `lines` still holds the state of the last render. A line
  // without a product has nothing to record.
  function note(line: CountLine): void {
    if (line.productId) bayloft.setCountQty(line.productId, countLineBaseQty(countProductOf(line, products), line));
  }

  // The old draft is cleared before a new one is started, and the quantity is noted last. Without
  // a first line no draft is started; `add` does that with the next line.
  function begin(at: string, first?: CountLine): void {
    setPlaceId(at);
    setLines(first ? [first] : NO_LINES);
    bayloft.clearCount();
    if (!first) return;
    bayloft.startCount(at);
    note(first);
  }

  // A product stands on one line at most, so adding it again answers the key of the line it has.
  // Without a product the search is for '', which finds an empty line that is already waiting
  // instead of adding a second.
  function add(product?: BayloftProduct): string {
    const known = lines.find(({ productId }) => productId === (product?.id ?? ''));
    if (known) return known.key;
    const line = withProduct(emptyCountLine(nextCountLineKey()), product);
    if (!countDraft || !isBegun) bayloft.startCount(placeId);
    setLines((lines) => [line, ...lines]);
    note(line);
    return line.key;
  }

  function change(line: CountLine): void {
    setLines((lines) => lines.map((each) => (each.key === line.key ? line : each)));
    note(line);
  }

  function pick(line: CountLine, productId: string): void {
    if (countHasProduct(lines, productId, line.key)) return void showWarningToast(COUNT_DUPLICATE_MESSAGE);
    // The old product leaves the draft before the new one is noted, or its quantity would stay
    // there with no line to show it.
    bayloft.removeCountProduct(line.productId);
    change(withProduct(line, byId(products, productId)));
  }

  function remove(line: CountLine): void {
    // Pins the place. When the last line goes, `placeId` no longer comes from the draft and would
    // otherwise fall back to an earlier choice or the first location.
    setPlaceId(placeId);
    setLines((lines) => lines.filter(({ key }) => key !== line.key));
    bayloft.removeCountProduct(line.productId);
  }

  /** What was counted on one shelf says nothing of another, so a new place starts a new count. */
  async function startOver(at: string, product?: BayloftProduct): Promise<void> {
    const answers = { confirmText: 'Discard', cancelText: 'Keep counting', destructive: true };
    // Lines without a product are no work, so they are dropped without a question.
    const hasWork = lines.some(({ productId }) => productId);
    if (hasWork && !(await confirm('Discard this count?', 'What you have counted is not posted.', answers))) return;
    begin(at, product && withProduct(emptyCountLine(nextCountLineKey()), product, at));
  }

  /** The day before today on which this sheet was begun. */
  const begunAt = lines.length > 0 && countDraft?.begunAt;
  // Compares local calendar days, not hours: a count begun at 23:50 is stale at 00:10, while one
  // begun at 00:10 is not stale at 23:50 the same day.
  const staleSince = begunAt && localDateString(new Date(begunAt)) !== localDateString() ? begunAt : null;

  const params = useRouteParams();
  const link = `${params.placeId}:${params.productId}`;
  const [keptLink, keepLink] = useKept<string | null>('count-link', null);
  function follow(): void {
    // Kept before anything is asked, so the link counts as followed even if the user declines to
    // discard the present count.
    keepLink(link);
    const [place, product] = [byId(locations, params.placeId), byId(products, params.productId)];
    if (place && place.id !== placeId) void startOver(place.id, product);
    else if (product) add(product);
  }
  // A reload repeats the link that the lines were typed under.
  const forgetLink = useFollowedLink(link, follow, lines.length > 0 ? keptLink : null);

  // The van that was counted last must not get the floor's goods. Whoever makes a new product comes back to its count.
  const leave = useEffectEvent(() => {
    // An effect event sees the lines of the latest render, so a count with lines keeps its place
    // and its link however long ago the screen was shown.
    if (isBegun || useAddress.getState().pathname === '/product/create') return;
    setPlaceId(undefined);
    forgetLink();
  });
  useOnShown(() => () => leave());

  /** The first goods will do for a new count, but not for a line or a link that names others. */
  const early =
    !params.placeId && !params.productId && lines.every((line) => !line.productId || countProductOf(line, products));

  /** What another tab has typed since is still to be posted. */
  function finish(): void {
    forgetLink();
    // Key and time must both match what this render posted. A line whose `countedAt` has changed
    // since then is not the one that was posted, and stays.
    const isPosted = (line: CountLine) =>
      lines.some(({ key, countedAt }) => key === line.key && countedAt === line.countedAt);
    let left = NO_LINES;
    // Gives back what it gets, so it changes nothing and serves only to read the latest lines.
    // `left` has to be filled before `begin` empties the sheet.
    setLines((lines) => {
      left = lines.filter((line) => !isPosted(line));
      return lines;
    });
    begin(placeId);
    if (left.length === 0) return;
    bayloft.startCount(placeId);
    setLines(left);
  }

  return { placeId, lines, movedSince, pickedOf, staleSince, early, add, change, pick, remove, startOver, finish };
}
