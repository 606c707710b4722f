/** For how much a partner buys at once at least: what is set for it, else what is set for its parent. */
export const partnerMinimumCents = (own: number | null | undefined, ofParent: number | null | undefined): number =>
  Math.max(0, own ?? 0) || Math.max(0, ofParent ?? 0);
