interface Unit {
  is_fractional?: boolean | number | null;
}

/** By the units of a product. One without units may be anything, also loose goods. */
export const isSoldInParts = (units: readonly Unit[]): boolean =>
  units.length === 0 || units.some((unit) => unit.is_fractional);
