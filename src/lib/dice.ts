/** Chance from a seed: the same seed always throws the same. */
export function createDice(seed: number) {
  // Every method below draws on this one state, so the order of calls decides the results as much
  // as the seed does.
  let state = seed | 0;
  const fraction = () => {
    state = (state + 0x9e3779b9) | 0;
    let mixed = Math.imul(state ^ (state >>> 16), 0x21f0aaad);
    mixed = Math.imul(mixed ^ (mixed >>> 15), 0x735a2d97);
    // The unsigned shift rules out negatives, so the result is at least 0 and below 1.
    return ((mixed ^ (mixed >>> 15)) >>> 0) / 2 ** 32;
  };
  // Both ends can come up: between(1, 6) with a fraction of 0.99 gives 1 + 5.
  const between = (low: number, high: number) => low + Math.floor(fraction() * (high - low + 1));
  return {
    between,
    chance: (probability: number) => fraction() < probability,
    pick: <T>(choices: readonly T[]) => choices[between(0, choices.length - 1)] as T,
    bytes: (count: number) => Uint8Array.from({ length: count }, () => between(0, 255)),
    seed: () => between(0, 2 ** 31),
  };
}

export type Dice = ReturnType<typeof createDice>;
