// After a sale the rep is asked, once, whether they are still at the shop.
let shouldAsk = false;

export function requestStillAtStopAsk(): void {
  shouldAsk = true;
}

export function resetStillAtStopAsk(): void {
  shouldAsk = false;
}

export function consumeStillAtStopAsk(): boolean {
  const was = shouldAsk;
  shouldAsk = false;
  return was;
}
